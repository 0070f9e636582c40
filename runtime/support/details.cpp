#include "support/details.h"

static FILE* chosen = nullptr;

FILE* details_file() {
    return chosen ? chosen : stderr;
}

void details_print_to(FILE* file) {
    chosen = file;
}
