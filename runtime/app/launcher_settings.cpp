#include "app/launcher_settings.h"

#include <algorithm>
#include <cmath>

#include "app/bios_choice.h"
#include "app/host_shortcuts.h"
#include "app/input_device.h"
#include "frontend/menus/osd.h"
#include "input/pad_protocol.h"
#include "support/c_results.h"

namespace fs = std::filesystem;

using TessaruneV4::UserSettings;

namespace {

constexpr int full_deflection = 32767;  // of an analog stick
constexpr int speed_units = 10;         // the launcher counts speeds in tenths

// The launcher's numbers for vertical synchronisation.
enum { VSYNC_ON = 1, VSYNC_OFF, VSYNC_ADAPTIVE };

int aspect_choice(int width, int height) {
    return width * 9 == height * 21 ? 2 : width * 9 == height * 16 ? 1 : 0;
}

void take_player(const BrannicLauncherCSettings& chosen, size_t player, LaunchState& launch,
                 UserSettings& settings) {
    PlayerChoice& live = launch.players[player];
    auto& pads = settings.controller;
    live.gamepad = 0;
    switch (chosen.player_source[player]) {
        case LAUNCHER_SOURCE_NONE:
            pads.device[player] = "none";
            break;
        case LAUNCHER_SOURCE_KEYBOARD:
            pads.device[player] = "keyboard";
            break;
        default:
            live.gamepad = chosen.pad_id[player];
            pads.device[player] = chosen.pad_guid[player][0] ? chosen.pad_guid[player]
                                  : input_device(live.device).kind == INPUT_GAMEPAD ? live.device
                                                                                    : "gamepad";
    }
    pads.pad_mode[player] = chosen.pad_mode[player];
    pads.player_deadzone[player] = chosen.deadzone_pct[player] * full_deflection / 100;
}

}  // namespace

BrannicLauncherCSettings settings_for_launcher(const LaunchState& launch,
                                               const UserSettings& kept) {
    const auto& video = launch.config.video;
    const FrontendSettings& frontend = g_frontend_settings;
    BrannicLauncherCSettings record = {};
    record.scale = std::clamp(int(video.window_width) / 320, 1, 4);
    record.fullscreen = launch.fullscreen;
    record.aspect = aspect_choice(video.aspect_ratio_num, video.aspect_ratio_den);
    record.widescreen = record.aspect == 1;
    record.window_width = int(video.window_width);
    record.renderer = video.renderer;
    record.render_pipeline = video.render_thread;
    record.present_thread = video.present_thread;
    record.frame_generation = video.frame_generation;
    record.frame_interp = video.frame_interpolation;
    record.interp_fps = video.frame_interpolation_fps;
    record.vsync = video.vsync == 0 ? VSYNC_OFF : video.vsync < 0 ? VSYNC_ADAPTIVE : VSYNC_ON;

    record.audio_rate = 44100;
    record.volume = host_volume_get();

    for (size_t player = 0; player < launch.players.size(); ++player) {
        const PlayerChoice& choice = launch.players[player];
        const InputDevice device = input_device(choice.device);
        record.player_source[player] = device.kind;
        copy_text(record.pad_guid[player], device.guid);
        record.pad_mode[player] = choice.pad_mode;
        const int deadzone = choice.deadzone >= 0
                                 ? choice.deadzone
                                 : int(launch.config.controller.deadzone.value_or(3277));
        record.deadzone_pct[player] = (deadzone * 100 + full_deflection / 2) / full_deflection;
    }
    record.multitap = kept.controller.multitap.value_or(false);
    record.multitap_analog = sio_get_multitap_analog();

    for (size_t i = 0; i < std::size(host_shortcuts); ++i) {
        record.assist_pads[i] = frontend.*host_shortcuts[i].in_force;
    }
    record.fast_forward_speed = int(std::lround(frontend.fast_forward_speed * speed_units));
    record.fast_forward_toggle = frontend.fast_forward_toggles;

    record.skip_launcher = launch.skip_launcher;
    copy_text(record.player_name, kept.netplay.player_name.value_or(""));
    const auto& localization = launch.config.localization;
    for (size_t i = 0; i < localization.languages.size(); ++i) {
        if (localization.languages[i].code == localization.language) {
            record.language = int(i);
        }
    }
    for (size_t slot = 0; slot < launch.cards.file.size(); ++slot) {
        copy_text(record.memcard_path[slot], launch.cards.file[slot].string());
        record.memcard_enabled[slot] = launch.cards.enabled[slot] ? 1 : -1;
    }
    copy_text(record.bios_path, launch.bios);
    record.selected_disc = launch.game.discs.size() > 1 ? launch.selected_disc : 0;
    return record;
}

void take_launcher_settings(const BrannicLauncherCSettings& chosen, LaunchState& launch,
                            UserSettings& settings) {
    auto& video = settings.video;
    video.fullscreen = chosen.fullscreen;
    video.aspect_ratio = chosen.aspect == 2   ? std::array{21, 9}
                         : chosen.aspect == 1 ? std::array{16, 9}
                                              : std::array{4, 3};
    video.window_width = chosen.window_width;
    video.renderer = chosen.renderer;
    video.render_thread = chosen.render_pipeline != 0;
    video.present_thread = chosen.present_thread != 0;
    video.frame_generation = chosen.frame_generation != 0;
    video.frame_interpolation = chosen.frame_interp != 0;
    video.frame_interpolation_fps = chosen.interp_fps;
    switch (chosen.vsync) {
        case VSYNC_ON: {  // the launcher shows a display with variable refresh as "on"
            constexpr int variable_refresh = 2;
            video.vsync = launch.config.video.vsync == variable_refresh ? variable_refresh : 1;
            break;
        }
        case VSYNC_OFF:
            video.vsync = 0;
            break;
        case VSYNC_ADAPTIVE:
            video.vsync = -1;
            break;
    }

    for (size_t player = 0; player < launch.players.size(); ++player) {
        take_player(chosen, player, launch, settings);
    }
    settings.controller.deadzone = settings.controller.player_deadzone[0];
    settings.controller.multitap = chosen.multitap != 0;
    settings.controller.multitap_analog = chosen.multitap && chosen.multitap_analog;

    for (size_t i = 0; i < std::size(host_shortcuts); ++i) {
        const HostShortcut& shortcut = host_shortcuts[i];
        settings.hotkeys.*shortcut.chosen =
            TessaruneV4::valid_shortcut_code(chosen.assist_pads[i], shortcut.usual);
    }
    settings.hotkeys.fast_forward_speed =
        TessaruneV4::valid_fast_forward_speed(double(chosen.fast_forward_speed) / speed_units);
    settings.hotkeys.fast_forward_toggle = chosen.fast_forward_toggle != 0;

    host_volume_set(chosen.volume);
    settings.launcher.skip_launcher = chosen.skip_launcher != 0;
    settings.netplay.player_name = chosen.player_name;
    const auto& languages = launch.config.localization.languages;
    if (chosen.language >= 0 && chosen.language < std::ssize(languages)) {
        settings.localization.language = languages[size_t(chosen.language)].code;
    }

    settings.bios.path.reset();
    if (chosen.bios_path[0]) {
        const fs::path image = resolve_bios_path(chosen.bios_path, launch.program());
        std::error_code error;
        const fs::path canonical = fs::canonical(image, error);
        settings.bios.path = error ? fs::path(chosen.bios_path) : canonical;
    }
    for (size_t slot = 0; slot < launch.cards.file.size(); ++slot) {
        settings.memcard.enable[slot] = chosen.memcard_enabled[slot] > 0;
        if (chosen.memcard_path[slot][0]) {
            settings.memcard.card[slot] = chosen.memcard_path[slot];
        }
    }
    if (launch.game.discs.size() > 1 && chosen.selected_disc > 0) {
        settings.disc.selected = chosen.selected_disc;
    }
}
