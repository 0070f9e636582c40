#include "launcher/screens/panels.h"

#include <algorithm>

PanelRoom g_panel_room;

namespace {

bool avail_identity(const LauncherModel& m) {
    return std::string_view(m.profile->id) == "nds";
}

bool avail_tpak(const LauncherModel& m) {
    for (int port = 0; port < launcher_model_pak_ports(m); port++) {
        if (m.game.controller_panel_hidden && launcher_model_tpak_enabled(m, port)) {
            return true;
        }
    }
    return false;
}

bool avail_solar(const LauncherModel& m) {
    return m.game.solar_offered != 0;
}

bool avail_save(const LauncherModel& m) {
    return m.profile->save_kind == LAUNCHER_SAVE_CARDS ||
           (m.profile->save_kind == LAUNCHER_SAVE_BATTERY && m.game.save_ram_path);
}

bool avail_input(const LauncherModel& m) {
    return launcher_model_multitap_available(m) || launcher_model_multitap_analog_available(m) ||
           launcher_model_virtual_stylus_available(m);
}

constexpr LauncherPanel kPanelRegistry[] = {
    {"game", LAUNCHER_VIEW_DASHBOARD, 0, nullptr, panel_game_draw},
    {"controller", LAUNCHER_VIEW_DASHBOARD, 1, nullptr, panel_controller_draw},
    {"identity", LAUNCHER_VIEW_DASHBOARD, 1, avail_identity, panel_identity_draw},
    {"save", LAUNCHER_VIEW_DASHBOARD, 2, avail_save, panel_save_draw},
    {"tpak", LAUNCHER_VIEW_DASHBOARD, 1, avail_tpak, panel_tpak_draw},
    {"video", LAUNCHER_VIEW_SETTINGS, 0, nullptr, panel_video_draw},
    {"audio", LAUNCHER_VIEW_SETTINGS, 1, nullptr, panel_audio_draw},
    {"input", LAUNCHER_VIEW_SETTINGS, 1, avail_input, panel_input_draw},
    {"system", LAUNCHER_VIEW_SETTINGS, 1, launcher_model_bios_applies, panel_system_draw},
    {"solar", LAUNCHER_VIEW_SETTINGS, 1, avail_solar, panel_solar_draw},
    {"hotkeys", LAUNCHER_VIEW_SETTINGS, 2, nullptr, panel_hotkeys_draw},
    {"controller_config", LAUNCHER_VIEW_CONTROLLER, 2, nullptr, panel_controller_config_draw},
};

}  // namespace

std::span<const LauncherPanel> launcher_panels_all() {
    return kPanelRegistry;
}

const LauncherPanel* launcher_panel_find(std::string_view name) {
    const auto found = std::ranges::find(kPanelRegistry, name, &LauncherPanel::name);
    return found == std::end(kPanelRegistry) ? nullptr : found;
}

bool launcher_panel_available(const LauncherPanel* panel, const LauncherModel& m) {
    return panel && (!panel->available || panel->available(m));
}

const LauncherPanel* panel_of_page(const LauncherModel& m, std::span<const char* const> page,
                                   std::string_view name) {
    const LauncherPanel* panel = launcher_panel_find(name);
    const bool listed = std::ranges::any_of(page, [&](const char* other) { return name == other; });
    return listed && launcher_panel_available(panel, m) ? panel : nullptr;
}
