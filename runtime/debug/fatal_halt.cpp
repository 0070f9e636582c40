#include <cstdio>
#include <cstdlib>

#include "debug/hooks.h"

void psx_fatal_halt(const char* message) {
    static bool halting = false;
    if (halting) {
        std::_Exit(1);  // an exit handler failed in its turn
    }
    halting = true;
    if (!message) {
        message = "(fatal)";
    }
    fflush(stdout);
    fprintf(stderr, "FATAL: %s\n", message);
    if (FILE* file = fopen("psx_crash.txt", "w")) {
        fprintf(file, "%s\n", message);
        fclose(file);
    }
    exit(1);
}
