#include "app/notices.h"

#include <SDL3/SDL.h>

#include <cstdio>

#include "app/launch_state.h"

namespace {

// Message boxes are as wide as their longest line.
std::string wrapped(std::string text) {
    constexpr size_t WIDEST = 72;
    size_t line = 0;
    for (size_t at = 0, blank = 0; at < text.size(); ++at) {
        if (text[at] == '\n') {
            line = at + 1;
        } else if (text[at] == ' ') {
            blank = at;
        }
        if (at - line >= WIDEST && blank > line) {
            text[blank] = '\n';
            line = blank + 1;
        }
    }
    return text;
}

}  // namespace

void show_notice(Notice kind, const std::string& title, const std::string& text) {
    std::fprintf(stderr, "%s: %s\n", title.c_str(), text.c_str());
    if (!g_host_mode.headless && !g_host_mode.hidden_window) {
        SDL_ShowSimpleMessageBox(
            kind == Notice::WARNING ? SDL_MESSAGEBOX_WARNING : SDL_MESSAGEBOX_INFORMATION,
            title.c_str(), wrapped(text).c_str(), nullptr);
    }
}

void print_missing_file_help(const std::string& what, const char* option) {
    if (g_host_mode.headless || g_host_mode.hidden_window) {
        std::fprintf(stderr,
                     "tessarune: headless — cannot prompt for '%s'.\n"
                     "  Supply it on the command line:  %s <path>   (or set it in game.toml).\n",
                     what.c_str(), option);
    } else {
        std::fprintf(stderr,
                     "tessarune: no graphical file picker on this platform — '%s'\n"
                     "  must be supplied on the command line:  ./play %s <path>\n"
                     "  (or choose it in the launcher:  ./play --launcher).\n",
                     what.c_str(), option);
    }
}
