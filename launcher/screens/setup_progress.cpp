#include <fmt/format.h>
#include <imgui.h>

#include "launcher/jobs.h"
#include "launcher/screens/dialogs.h"
#include "launcher/screens/widgets.h"

namespace {

// As much of a status as fits into the height, cut between characters.
std::string fit_height(const std::string& words, float width, float height) {
    if (wrapped_height(words, width) <= height) {
        return words;
    }
    const auto cut = [&](size_t length) {
        while (length > 0 && (words[length] & 0xC0) == 0x80) {
            length--;
        }
        return words.substr(0, length) + "…";
    };
    size_t shortest = 0, longest = words.size() - 1;
    while (shortest < longest) {
        const size_t middle = (shortest + longest + 1) / 2;
        if (wrapped_height(cut(middle), width) <= height) {
            shortest = middle;
        } else {
            longest = middle - 1;
        }
    }
    return cut(shortest);
}

bool is_warning(const std::string& status) {
    return status.starts_with("WARNING") || status.find("Do not close") != std::string::npos ||
           status.find("DO NOT") != std::string::npos;
}

// What becomes of the window, or of a job that may never end.
const char* way_out(const LauncherModel& m, bool closing) {
    constexpr float LONG_SILENCE = 90;  // seconds; the largest files take most of a minute
    const bool stops = launcher_model_can_stop_job(m);
    return closing && stops ? "The work is being stopped. It can be started again at any time."
           : closing        ? "The window closes when this is done."
           : stops && m.job_silence > LONG_SILENCE
               ? "There has been no news for a while. If this goes on, close the window: the work "
                 "is stopped, and the next start takes it up again."
               : "";
}

}  // namespace

void draw_setup_progress_modal(const LauncherModel& m, bool closing) {
    dialog("Setup progress", m.job_busy, 480, [&] {
        const char* label = m.game.generate_label;
        heading(!m.job_title.empty() ? m.job_title : label && *label ? label : "Setup");
        text_wrapped(g_th->text_dim, fmt::format("Please wait — {} is working. Do not close this "
                                                 "window.",
                                                 *m.game.title ? m.game.title : "this game"));
        gap(10);
        const std::string status = m.job_status.empty() ? "Working…" : m.job_status;
        const float two_lines = wrapped_height("\n", content_width());
        const ImVec2 at = ImGui::GetCursorScreenPos();
        text_wrapped(is_warning(status) ? g_th->warn : g_th->accent,
                     fit_height(status, content_width(), two_lines));
        // The bar stays where it is, however long the status.
        ImGui::SetCursorScreenPos({at.x, at.y + two_lines + 8});
        progress_bar(m.job_progress, 14);
        if (const char* news = way_out(m, closing); *news) {
            gap(4);
            text_wrapped(g_th->text_dim, news);
        }
        if (!m.job_error.empty()) {
            text_wrapped(g_th->warn, m.job_error);
        }
    });
}
