// The video settings as menus read and change them while the game runs, and the look that plugins
// ask for. Emulation thread only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "settings/menu_records.h"
#include "settings/settings.h"
#include "support/c_linkage.h"

// What shows the picture, and in which shape.
struct PsxVideoConfigTelemetry {
    uint32_t presenter;  // PRESENTER_... of present_telemetry.h; 0: nobody
    int32_t resolution;  // as psx_video_resolution_info gives it
    uint32_t aspect_width, aspect_height;
    uint32_t widescreen;  // 0 until the game has started
};

// What the player reads in place of "Saved" or "Fullscreen" when settings.toml cannot be written.
std::string for_this_run_only(std::string_view choice);
void tell_unsaved(std::string_view choice);  // shows that

// Writes what was chosen by key into settings.toml, so that it holds at the next start. False when
// that failed.
bool keep_fullscreen_choice();
bool keep_scanlines_choice(bool on);

// The volume and the size that the window was given: once a frame, to write them when they have
// stayed for a second, and at the session's end.
void keep_settled_choices();
void keep_session_choices();

PSX_C_BEGIN

void psx_video_current(PsxHostVideoSettings* settings);
void psx_video_config_telemetry(PsxVideoConfigTelemetry* config);

// What differs between the two, as LIVE_... and RESTART_... of settings/settings.h: what changes
// while the game runs, and what waits for a relaunch. `live_resolution`: the renderer can change it
// now.
uint32_t psx_host_video_live_changes(const PsxHostVideoSettings* current,
                                     const PsxHostVideoSettings* proposed);
uint32_t psx_host_video_restart_bits(const PsxHostVideoSettings* current,
                                     const PsxHostVideoSettings* proposed);
uint32_t psx_host_video_restart_bits_backend(const PsxHostVideoSettings* current,
                                             const PsxHostVideoSettings* proposed,
                                             int live_resolution);

// Applies what can change now and saves the rest. Returns RESTART_... for what still waits.
uint32_t psx_video_apply_live(const PsxHostVideoSettings* settings);

// How many choices the player heard to be lost with the run. Any thread.
uint32_t psx_video_unsaved_choices(void);

// Whether the internal resolution can change while the game runs.
int psx_video_resolution_is_live(void);

// For the debug server; null pointers are skipped. `waits`: a change of the resolution waits for a
// relaunch. The second returns 0 without a window.
void psx_video_resolution_applied(int* resolution, int* supersample_milli, int* live, int* waits);
int psx_video_resolution_info(int* resolution, int* reference_lines, int* scale, int* high_density,
                              int* window_width, int* window_height, int* pixel_width,
                              int* pixel_height);

// `strength` from 0 to 1; other values keep the present one.
void psx_video_set_scanlines(bool on, float strength);
bool psx_video_get_scanlines(float* strength);

// The look of the session, and the appliers for plugins that change their requests later.
void session_host_look(void);
void host_look_apply_live(void);
int host_resolution_apply_live(void);  // 0 when it failed

PSX_C_END

// ---- Chosen while the game runs ----

using VideoChoices = decltype(TessaruneV4::SettingsLayer::video);

// How the picture looks for the rest of the run. Whoever changes it now has the last word, even
// over mods and PSX_ variables.
template <typename Type>
void psx_video_choose(std::optional<Type> VideoChoices::*setting,
                      std::type_identity_t<Type> value) {
    TessaruneV4::SettingsSources& sources = g_settings_sources;
    sources.player.video.*setting = value;
    for (auto* later : {&sources.command_line, &sources.mods, &sources.environment}) {
        (later->video.*setting).reset();
    }
    settings_compute();
    host_look_apply_live();
}
