// Menus show and change settings through two records with fixed layouts: the launcher's, and that
// of menus inside the game. Which members a setting fills stands in its line of
// settings/settings.inc. Members that no setting fills are their callers' own. Any thread.
#pragma once

#include <cstdint>

#include "settings/settings.h"

// Passed to menu providers by pointer: the layout is fixed.
struct PsxHostVideoSettings {
    int32_t fullscreen_mode;  // 0 windowed, 1 desktop, 2 exclusive
    int32_t frame_generation;
    int32_t renderer;             // needs a relaunch
    int32_t internal_resolution;  // code of settings/settings.h
    int32_t internal_scale;       // the factor in effect at start
    int32_t render_thread;        // needs a relaunch
    int32_t present_thread;       // needs a relaunch
    int32_t supersample_milli;
};
static_assert(sizeof(PsxHostVideoSettings) == 32);

namespace TessaruneV4 {

// Switches on the launcher's rows for the settings that it shows.
void offer_in_launcher(BrannicLauncherCGameInfo& game);

void show_settings(const Settings& settings, BrannicLauncherCSettings& record);
void show_settings(const Settings& settings, PsxHostVideoSettings& record);

// What the player changed: where the record differs from the one that was shown. What a setting
// does not accept is left out.
void take_choices(const BrannicLauncherCSettings& record, const BrannicLauncherCSettings& shown,
                  SettingsLayer& layer);

// Only what the launcher shows, too: the rest holds for this session.
void take_choices(const PsxHostVideoSettings& record, const PsxHostVideoSettings& shown,
                  SettingsLayer& layer);

// The settings that both records have.
void copy_choices(const PsxHostVideoSettings& from, BrannicLauncherCSettings& to);
void copy_choices(const BrannicLauncherCSettings& from, PsxHostVideoSettings& to);

}  // namespace TessaruneV4
