// The settings page's smaller panels: what is plugged into the console, and the hotkeys.

#include <imgui.h>

#include <algorithm>

#include "launcher/screens/controller_panel.h"
#include "launcher/screens/panels.h"
#include "launcher/screens/widgets.h"

namespace {

void row_toggle(LauncherModel& m, const char* label, bool on, LauncherCycle toggle,
                const char* help) {
    if (checkbox(label, on)) {
        toggle(m);
    }
    tooltip(help);
}

uint32_t shown_hotkeys(const LauncherModel& m) {
    constexpr uint32_t SOLAR = 7u << 11;
    return m.profile->hotkey_mask | (m.game.solar_offered ? SOLAR : 0);
}

}  // namespace

void panel_input_draw(LauncherModel& m) {
    card("input", [&] {
        eyebrow_tracked("INPUT");
        if (launcher_model_multitap_available(m)) {
            row_toggle(
                m, "Multitap", launcher_model_multitap_enabled(m), launcher_model_toggle_multitap,
                "Enable SCPH-1070 multitap for 3+ player seats. Off limits Play Local to two "
                "native controller ports. Netplay lobbies with 3 or more players always use "
                "multitap.");
        }
        if (launcher_model_multitap_analog_available(m)) {
            row_toggle(m, "Multitap analog (hack)", launcher_model_multitap_analog_enabled(m),
                       launcher_model_toggle_multitap_analog,
                       "Allow DualShock sticks on multitap tap seats (not faithful — many titles "
                       "expect digital taps). Saved to game.toml / settings. Netplay hosts can "
                       "enforce this for the lobby.");
        }
        if (launcher_model_virtual_stylus_available(m)) {
            row_toggle(m, "Virtual Stylus", launcher_model_virtual_stylus_enabled(m),
                       launcher_model_toggle_virtual_stylus, "");
        }
    });
}

void panel_hotkeys_draw(LauncherModel& m) {
    constexpr float KEY_WIDTH = 130, COLUMN_WIDTH = 280;
    card("hotkeys", [&] {
        eyebrow_tracked("HOTKEYS");
        const uint32_t mask = shown_hotkeys(m);
        float names = 0;
        for (int i = 0; i < LAUNCHER_HOTKEYS; i++) {
            if (mask >> i & 1) {
                names = std::max(names, text_width(launcher_hotkey_name(i)));
            }
        }
        const int columns = std::clamp(static_cast<int>(content_width() / COLUMN_WIDTH), 1, 3);
        ImGui::PushStyleVar(ImGuiStyleVar_CellPadding, ImVec2(0, 4));
        if (ImGui::BeginTable("hk", columns, ImGuiTableFlags_SizingStretchSame)) {
            for (int i = 0; i < LAUNCHER_HOTKEYS; i++) {
                if (!(mask >> i & 1)) {
                    continue;
                }
                ImGui::TableNextColumn();
                ImGui::PushID(i);
                ImGui::AlignTextToFramePadding();
                text(g_th->text_dim, launcher_hotkey_name(i));
                ImGui::SameLine(0, 0);
                const float left = text_width(launcher_hotkey_name(i));
                ImGui::SetCursorPosX(ImGui::GetCursorPosX() + names + g_th->space_md - left);
                const std::string& key = m.controls.hotkeys[static_cast<size_t>(i)];
                const bool listens = m.capture_hotkey && m.hotkey_index == i;
                const std::string shown = listens       ? "[ press... ]"
                                          : key.empty() ? "(unbound)"
                                                        : elide_right(key, KEY_WIDTH - 12);
                const std::string others = others_on_key(m, key, -1, i);
                if (key_button((shown + "###key").c_str(), {KEY_WIDTH, 0}, listens,
                               others.empty() ? g_th->text : g_th->warn)) {
                    launcher_model_begin_hk_capture(m, i);
                }
                tooltip(!others.empty() ? key + "\nAlso bound to: " + others
                        : shown == key  ? ""
                                        : key);
                ImGui::PopID();
            }
            ImGui::EndTable();
        }
        ImGui::PopStyleVar();
        if (m.capture_hotkey) {
            text(g_th->warn, "Press a key (Esc cancels, Backspace unbinds)");
        }
    });
}
