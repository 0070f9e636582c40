#include "frontend/relaunch.h"

#include <sys/time.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <cstdio>
#include <initializer_list>

void psx_relaunch_self(int argc, char** argv) {
    if (argc < 1 || !argv || !argv[0]) {
        return;
    }
    char program[PATH_MAX] = "";
    const ssize_t length = readlink("/proc/self/exe", program, sizeof program - 1);
    const bool found = length > 0 && access(program, X_OK) == 0;
    // Timers and blocked signals would outlive the exchange, and hit a program that knows nothing
    // of them.
    const itimerval off = {};
    for (const auto timer : {ITIMER_REAL, ITIMER_VIRTUAL, ITIMER_PROF}) {
        setitimer(timer, &off, nullptr);
    }
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    std::fflush(nullptr);
    execv(found ? program : argv[0], argv);
}
