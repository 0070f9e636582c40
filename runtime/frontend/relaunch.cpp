#include "frontend/relaunch.h"

#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <string>
#include <string_view>

#include "support/c_results.h"
#include "support/child_process.h"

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
    std::error_code error;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
    const bool found = !error && access(program.c_str(), X_OK) == 0;
    become_program(found ? program.string() : argv[0], {argv, argv + argc});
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
