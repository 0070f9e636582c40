// The start of a session: first everything that a mod or an earlier session may have changed goes
// back to neutral, then the mods of this one are activated and say what they want.
#include <cstdio>

#include "app/stages.h"
#include "core/code/mod_code_sites.h"
#include "core/memory/mod_memory.h"
#include "debug/hooks.h"
#include "enhance/widescreen.h"
#include "enhance/widescreen_game.h"
#include "frontend/frame_audio.h"
#include "frontend/host_output.h"
#include "frontend/load_and_movie_skip.h"
#include "frontend/matches/session_control.h"
#include "frontend/mod_messages.h"
#include "frontend/mod_settings.h"
#include "frontend/texts/text_xlate.h"
#include "guest/function_overrides.h"
#include "input/card_files.h"
#include "mods/mod_changes.h"
#include "mods/mod_session.h"
#include "mods/netplay_profile.h"
#include "mods/texture_banks.h"
#include "settings/settings.h"
#include "state/save_slots.h"

namespace {

void describe_session(const LaunchState& launch) {
    g_session_facts = {.players = launch.game.players,
                       .native_wide = widescreen_game().native_wide,
                       .settings_path = launch.settings_path.string(),
                       .game_config_path = launch.game_config_path.string()};
}

bool refuse(const char* reason) {
    std::fprintf(stderr, "tessarune: %s\n", reason);
    return false;
}

bool set_savestate_scope() {
    std::string scope, error;
    if (TessaruneV4::mod_runtime_savestate_scope(&scope, &error) &&
        savestate_set_content_scope(scope.empty() ? nullptr : scope.c_str())) {
        return true;
    }
    savestate_set_content_scope("invalid");
    return refuse(("cannot establish save-state scope: " + error).c_str());
}

// `again`: nothing stays of the attempt before.
bool activate_mods(const LaunchState& launch, bool again = false) {
    const bool netplay = launch.netplay.enabled;
    mod_changes_reset();  // mods say what they want anew in every session
    if (!mod_texture_banks_begin_session(again) || !psx_mod_memory_begin_session(again)) {
        return refuse("cannot reset enhancement resources at session start");
    }
    gpu_ws_set_local_view_only(netplay && TessaruneV4::mod_runtime_netplay_view_active());
    psx_mod_immediate_begin_session(netplay);
    mod_runtime_activate_plugins();
    if (const char* error = mod_runtime_activation_error()) {
        return !netplay && TessaruneV4::mod_runtime_leave_out_failed_plugin()
                   ? activate_mods(launch, true)
                   : refuse(error);
    }
    func_override_install();
    if (!psx_mod_immediate_session_valid()) {
        return refuse("immediate-selector enhancements are offline-only");
    }
    if (!set_savestate_scope()) {
        return false;
    }
    if (netplay && memcard_extension_codec_active()) {
        return refuse("selected mod uses extended memory cards, which are unsupported in netplay");
    }
    return true;
}

void apply_mod_choices(LaunchState& launch) {
    const bool netplay = launch.netplay.enabled;
    if (const PSXModNetplayProfile* profile = psx_mod_netplay_profile();
        netplay && profile && profile->aspect_mask) {
        static constexpr uint32_t ASPECTS[][2] = {{4, 3}, {16, 9}, {21, 9}};
        const auto& aspect = ASPECTS[psx_mod_netplay_aspect() % 3];
        psx_mod_set_fixed_display_aspect(aspect[0], aspect[1]);
    }
    apply_netplay_local_viewport_aspect(netplay);

    const ModChanges& mods = g_mod_changes;
    g_turbo_loads_enabled = mods.load_acceleration >= 0;
    g_turbo_audio_sink_enabled =
        g_turbo_loads_enabled ? mods.load_acceleration >= 2 : g_settings.runtime.turbo_audio_sink;
    if (g_turbo_loads_enabled) {
        if (mods.load_acceleration > 0) {
            std::printf("tessarune: mod selected %dx load acceleration (%d release frames)\n",
                        mods.load_acceleration, mods.load_release_frames);
        } else {
            std::printf("tessarune: mod selected uncapped load acceleration (%d release frames)\n",
                        mods.load_release_frames);
        }
    }
}

}  // namespace

std::optional<int> begin_session(LaunchState& launch) {
    describe_session(launch);
    TessaruneV4::mod_runtime_set_progress_hook([] { starvation_watchdog_heartbeat(1); });
    if (!activate_mods(launch)) {
        return EXIT_FAILURE;
    }
    tell_mod_problems();
    apply_mod_choices(launch);
    text_xlate_set_language(g_settings.localization.language.c_str());
    return std::nullopt;
}
