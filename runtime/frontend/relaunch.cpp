#include "frontend/relaunch.h"

#include <sys/time.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <initializer_list>
#include <string>
#include <string_view>

#include "support/c_results.h"

namespace {

// Backslashes only mean something before a quote: there each of them is written twice.
std::string quoted(std::string_view argument) {
    if (!argument.empty() && argument.find_first_of(" \t\n\v\"") == argument.npos) {
        return std::string(argument);
    }
    std::string text = "\"";
    size_t backslashes = 0;
    for (const char letter : argument) {
        if (letter == '"') {
            text.append(backslashes + 1, '\\');
        }
        backslashes = letter == '\\' ? backslashes + 1 : 0;
        text += letter;
    }
    return text.append(backslashes, '\\') + '"';
}

}  // namespace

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

size_t psx_win_cmdline_quote(const char* argument, char* text, size_t size) {
    const std::string whole = quoted(argument ? argument : "");
    if (text && size) {
        copy_text(text, ptrdiff_t(size), whole);
    }
    return whole.size();
}

char* psx_win_cmdline_join(int argc, const char* const* argv) {
    std::string line;
    for (int i = 0; i < argc; ++i) {
        line += (i ? " " : "") + quoted(argv[i] ? argv[i] : "");
    }
    return strdup(line.c_str());
}
