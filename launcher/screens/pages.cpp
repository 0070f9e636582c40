#include "launcher/screens/pages.h"

#include <imgui.h>

#include <algorithm>

#include "launcher/screens/assist_bindings.h"
#include "launcher/screens/widgets.h"

namespace {

void draw_fast_forward_speed(LauncherModel& m) {
    // Hosts that count in fractions have their own slider on the page of bindings.
    if (m.game.fast_forward_preset != 1 || m.game.fast_forward_min >= m.game.fast_forward_max) {
        return;
    }
    gap(8);
    text(g_th->accent_alt, "FAST-FORWARD SPEED");
    text(g_th->text_dim, "Target emulation speed while Fast-forward is held or latched.");
    slider("##assist_fast_forward_speed", m.settings.fast_forward_speed, m.game.fast_forward_min,
           m.game.fast_forward_max, std::min(360.0f, content_width()), "%.0fx");
}

}  // namespace

void draw_assist_tools(LauncherModel& m) {
    card("assist_tools_page", [&] {
        const bool tools = m.game.assist_tools_offered;
        eyebrow_tracked("ASSIST TOOLS / CHEATS");
        if (checkbox("Enable Assist Tools / Cheats", m.settings.assist_enabled)) {
            m.settings.assist_enabled = !m.settings.assist_enabled;
        }
        gap(4);
        const char* description = m.game.assist_description;
        text_wrapped(
            g_th->text_dim,
            description && *description
                ? description
                : "This optional host mode enables game-specific convenience features. The "
                  "game window should disclose when it is active.");
        draw_fast_forward_speed(m);
        if (m.game.assist_count <= 0) {
            return;
        }
        gap(8);
        text(g_th->accent_alt, tools ? "ASSIST CONTROLS" : "HOST SHORTCUTS");
        text(g_th->text_dim, tools ? "Global controls; they only operate while Assist Tools is "
                                     "enabled."
                                   : "Press a controller button or chord.");
        gap(4);
        draw_assist_bindings(m, "assist_binds");
        gap(4);
        if (button(tools ? "Reset Assist Controls" : "Reset Host Shortcuts")) {
            launcher_model_reset_assist_bindings(m);
        }
    });
}

void draw_credits(LauncherModel& m) {
    card("credits_page", [&] {
        eyebrow_tracked("CREDITS");
        const char* credits = m.game.credits_text;
        text_wrapped(g_th->text, credits && *credits
                                     ? credits
                                     : "Credits have not been supplied for this title.");
    });
}
