// The player's settings over the game's, single PSX_ variables over both, and what the session
// keeps its cards, options and mods in.
#include <cmath>
#include <cstdio>

#include "app/disc_choice.h"
#include "app/game_options.h"
#include "app/host_shortcuts.h"
#include "app/notices.h"
#include "app/runtime_paths.h"
#include "app/stages.h"
#include "app/user_settings.h"
#include "frontend/frontend_settings.h"
#include "gpu/renderer_table.h"
#include "input/pad_protocol.h"
#include "input/wheel_force.h"
#include "launcher/launcher.h"
#include "mods/mod_session.h"
#include "support/environment.h"

namespace fs = std::filesystem;

using TessaruneV4::UserSettings;

namespace {

// Puts a value that the player gave in the place of the one in force.
template <typename Place, typename Value>
void prefer(Place& place, const std::optional<Value>& value) {
    if (value) {
        place = Place(*value);
    }
}

void set_broken_file_aside(const fs::path& settings) {
    const fs::path kept = settings.string() + ".bad";
    std::error_code error;
    fs::rename(settings, kept, error);
    show_notice(
        Notice::Warning, "Settings file ignored",
        "settings.toml has a TOML syntax error, so ALL settings in it were ignored this run "
        "(renderer, BIOS/disc paths, everything).\n\n" +
            (error ? "The broken file was left at:\n" + settings.string()
                   : "The broken file was preserved as:\n" + kept.string()) +
            "\n\nFix the syntax error and restore the file, or set your options again from "
            "the launcher (a fresh settings.toml will be written).");
}

void apply_video(const UserSettings& settings, LaunchState& launch) {
    const auto& chosen = settings.video;
    auto& video = launch.config.video;
    prefer(video.renderer, chosen.renderer);
    if (chosen.renderer == RENDERER_VULKAN && !launch.offer_vulkan) {
        std::puts(
            "tessarune: settings requested Vulkan, but this game does not offer Vulkan in the "
            "launcher; using OpenGL.");
        video.renderer = RENDERER_OPENGL;
    }
    prefer(video.window_width, chosen.window_width);
    if (const auto scale = chosen.fov_scale) {
        if (std::isfinite(*scale) && *scale > 0 && *scale <= 8) {
            video.fov_scale = *scale;
        } else {
            std::fprintf(
                stderr,
                "tessarune: settings.toml [video] fov_scale %g ignored (must be > 0 and <= "
                "8)\n",
                *scale);
        }
    }
    prefer(video.auto_skip_fmv, chosen.auto_skip_fmv);
    if (chosen.turbo_loads.value_or(false)) {
        std::puts(
            "tessarune: settings.toml [video] turbo_loads = true is DEPRECATED and ignored; enable "
            "the \"Fast Loading (host pacing)\" mod instead. The stale key is dropped on the next "
            "settings save.");
    }
    prefer(launch.config.runtime.fast_boot, chosen.fast_boot);
    prefer(launch.config.runtime.bios_hle, chosen.bios_hle);
    prefer(launch.fullscreen, chosen.fullscreen);
    prefer(video.low_latency_input, chosen.low_latency_input);
    prefer(video.render_thread, chosen.render_thread);
    prefer(video.present_thread, chosen.present_thread);
    prefer(video.frame_generation, chosen.frame_generation);
    prefer(video.vsync, chosen.vsync);
    prefer(video.frame_interpolation, chosen.frame_interpolation);
    prefer(video.frame_interpolation_fps, chosen.frame_interpolation_fps);
    if (chosen.aspect_ratio) {
        video.aspect_ratio_num = (*chosen.aspect_ratio)[0];
        video.aspect_ratio_den = (*chosen.aspect_ratio)[1];
    }
}

void apply_hotkeys(const UserSettings& settings) {
    const auto& chosen = settings.hotkeys;
    FrontendSettings& frontend = g_frontend_settings;
    for (const HostShortcut& shortcut : host_shortcuts) {
        if (const auto code = chosen.*shortcut.chosen) {
            frontend.*shortcut.in_force = TessaruneV4::valid_shortcut_code(*code, shortcut.usual);
        }
    }
    prefer(frontend.fast_forward_speed, chosen.fast_forward_speed);
    prefer(frontend.fast_forward_toggles, chosen.fast_forward_toggle);
}

void apply_files(const UserSettings& settings, LaunchState& launch) {
    const fs::path folder = exe_dir_from_argv(launch.program());
    const auto anchored = [&launch](const fs::path& path) {
        return anchor_on_exe_dir(launch.program(), path);
    };
    if (settings.bios.path) {
        launch.bios = anchored(*settings.bios.path).string();
    }
    if (settings.disc.path) {
        launch.disc = resolve_persisted_disc_path(*settings.disc.path, folder);
    }
    const std::vector<std::string>& discs = launch.game.discs;
    if (settings.disc.selected) {
        launch.selected_disc = std::min(*settings.disc.selected, std::max(int(discs.size()), 1));
        launch.disc = normalize_disc_path_for_launch(
            resolve_selected_disc(discs, launch.selected_disc, launch.disc));
    } else if (const int place = roster_index_for_disc(discs, launch.disc); place >= 0) {
        launch.selected_disc = place + 1;
    }
    if (settings.memcard.dir) {
        launch.cards.folder = anchored(*settings.memcard.dir);
    }
    for (size_t slot = 0; slot < launch.cards.file.size(); ++slot) {
        if (settings.memcard.card[slot]) {
            launch.cards.file[slot] = anchored(*settings.memcard.card[slot]);
        }
        prefer(launch.cards.enabled[slot], settings.memcard.enable[slot]);
    }
}

void apply_players(const UserSettings& settings, LaunchState& launch) {
    const auto& chosen = settings.controller;
    for (size_t player = 0; player < launch.players.size(); ++player) {
        prefer(launch.players[player].device, chosen.device[player]);
        prefer(launch.players[player].pad_mode, chosen.pad_mode[player]);
        prefer(launch.players[player].deadzone, chosen.player_deadzone[player]);
    }
    if (chosen.deadzone) {
        launch.config.controller.deadzone = *chosen.deadzone;
    }
    if (chosen.jogcon_force_feedback) {
        psx_jogcon_ffb_set_player_enabled(*chosen.jogcon_force_feedback);
    }
    if (chosen.multitap_analog) {
        sio_set_multitap_analog(*chosen.multitap_analog);
    }
}

// These looks are made by mods; what an older settings file asks for is no longer done here.
void drop_mod_owned_settings(LaunchState& launch) {
    auto& video = launch.config.video;
    if (video.auto_skip_fmv) {
        std::puts("tessarune: Skip FMVs is mod-owned on PSX; ignoring the legacy Settings value");
        video.auto_skip_fmv = false;
    }
    if (video.frame_interpolation || video.frame_interpolation_fps) {
        std::puts(
            "tessarune: Frame interpolation is mod-owned for this title; ignoring the legacy "
            "Settings value");
        video.frame_interpolation = false;
        video.frame_interpolation_fps = 0;
    }
    if (video.aspect_ratio_num * 3 != video.aspect_ratio_den * 4) {
        std::printf(
            "tessarune: widescreen is mod-owned on PSX; clamping display aspect %d:%d -> 4:3\n",
            video.aspect_ratio_num, video.aspect_ratio_den);
        video.aspect_ratio_num = 4;
        video.aspect_ratio_den = 3;
    }
}

void apply_environment(LaunchState& launch) {
    auto& video = launch.config.video;
    prefer(video.low_latency_input, environment_integer("PSX_LOW_LATENCY_INPUT"));
    prefer(video.vsync, environment_integer("PSX_VSYNC"));
    prefer(video.frame_interpolation, environment_integer("PSX_SMOOTH_60FPS"));
    prefer(video.frame_interpolation, environment_integer("PSX_FRAME_INTERPOLATION"));
    if (const auto fps = environment_integer("PSX_FRAME_INTERPOLATION_FPS");
        fps && (*fps == 0 || *fps >= 90)) {
        video.frame_interpolation_fps = *fps;
    }
}

}  // namespace

std::optional<int> apply_settings(LaunchState& launch) {
    launcher_boot_timing_mark("host:game_config_done");
    launch.settings_path = exe_dir_from_argv(launch.program()) / "settings.toml";
    const UserSettings settings = TessaruneV4::load_user_settings(launch.settings_path);
    if (settings.parse_error) {
        set_broken_file_aside(launch.settings_path);
    }
    put_settings_in_force(settings, launch);
    return std::nullopt;
}

void put_settings_in_force(const UserSettings& settings, LaunchState& launch) {
    apply_video(settings, launch);
    apply_hotkeys(settings);
    apply_files(settings, launch);
    apply_players(settings, launch);
    prefer(launch.skip_launcher, settings.launcher.skip_launcher);
    prefer(launch.config.localization.language, settings.localization.language);
    if (const auto scale = environment_number("PSX_GTE_FOV_SCALE")) {
        if (*scale > 0 && *scale <= 8) {
            launch.config.video.fov_scale = *scale;
        } else {
            std::fprintf(stderr,
                         "tessarune: PSX_GTE_FOV_SCALE=\"%s\" ignored (must be a number > 0 and <= "
                         "8)\n",
                         environment_text("PSX_GTE_FOV_SCALE"));
        }
    }
    drop_mod_owned_settings(launch);
    apply_environment(launch);
}

std::optional<int> choose_card_folder(LaunchState& launch) {
    const fs::path program_folder = exe_dir_from_argv(launch.program());
    if (!launch.options.memcard_dir.empty()) {
        const fs::path folder =
            anchor_on_exe_dir(launch.program(), launch.options.memcard_dir).lexically_normal();
        std::error_code error;
        fs::create_directories(folder, error);
        if (error) {
            std::fprintf(stderr, "tessarune: cannot create --memcard-dir %s: %s\n", folder.c_str(),
                         error.message().c_str());
            return EXIT_FAILURE;
        }
        std::printf("tessarune: CLI writable-state directory = %s\n", folder.c_str());
        launch.cards.folder = folder;
        launch.cards.file = {};
    }
    if (launch.cards.folder.empty()) {
        launch.cards.folder = program_folder;
    }
    return std::nullopt;
}

std::optional<int> load_game_options(LaunchState& launch) {
    if (launch.game_config_path.empty()) {
        return std::nullopt;
    }
    try {
        const TessaruneV4::GameOptions options = TessaruneV4::load_game_options(
            launch.game_config_path.parent_path() / "game_options.toml");
        if (!options.empty()) {
            const std::string name = launch.game.id.empty() ? "game" : launch.game.id;
            const fs::path values = launch.cards.folder / (name + ".options");
            const int armed = game_options_configure(values, options);
            std::printf("tessarune: game options persistence armed (%d field(s)) -> %s\n", armed,
                        values.c_str());
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "tessarune: game_options.toml ignored: %s\n", error.what());
    }
    return std::nullopt;
}

std::optional<int> open_mods(LaunchState& launch) {
    std::string error;
    if (!TessaruneV4::mod_runtime_initialize(exe_dir_from_argv(launch.program()) / "mods",
                                             launch.game.id, launch.game.entry_pc, launch.game.exe,
                                             &error)) {
        std::fprintf(stderr, "tessarune: mods unavailable: %s\n", error.c_str());
    }
    launcher_boot_timing_mark("host:pre_overlay_worker");
    return std::nullopt;
}
