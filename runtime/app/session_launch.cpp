// From the player's choices to a console with its BIOS in memory: disc, mods, BIOS.
#include <cstdio>

#include "app/bios_choice.h"
#include "app/disc_choice.h"
#include "app/stages.h"
#include "cdrom/disc_content.h"
#include "codegen/overlay_loader.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "debug/hooks.h"
#include "debug/launch_timing.h"
#include "frontend/disc_tray.h"
#include "frontend/frame_step.h"
#include "frontend/matches/session_control.h"
#include "guest/dispatch_state.h"
#include "mods/mod_session.h"

using TessaruneV4::HostLaunchStage;
using TessaruneV4::HostLaunchTimingScope;

std::optional<int> select_disc(LaunchState& launch) {
    const bool any_source =
        !launch.options.disc.empty() || !launch.game_config_path.empty() || !launch.disc.empty();
    if (any_source) {
        launch.session_disc = choose_disc(launch);
    }
    if (!launch.game_config_path.empty() && launch.session_disc.empty()) {
        std::fputs("tessarune: no disc image selected; exiting.\n", stderr);
        return EXIT_FAILURE;
    }
    return std::nullopt;
}

std::optional<int> commit_mods(LaunchState& launch) {
    HostLaunchTimingScope timing(HostLaunchStage::RUNTIME_COMMIT);
    const bool netplay = launch.netplay.enabled;
    std::string error;
    const bool committed = netplay
                               ? netplay_commit_mods(launch.session_disc, &error)
                               : TessaruneV4::mod_runtime_commit(launch.session_disc, &error, true);
    if (!committed) {
        std::fprintf(stderr, "tessarune: cannot %s: %s\n",
                     !netplay              ? "launch with selected mods"
                     : launch.netplay_mods ? "apply netplay mods"
                                           : "clear mods for netplay",
                     error.c_str());
        return EXIT_FAILURE;
    }
    timing.mark_ok();
    return std::nullopt;
}

std::optional<int> load_bios(LaunchState& launch) {
    const std::string& configured = launch.options.bios_chosen ? launch.options.bios : launch.bios;
    launch.bios_image = resolve_bios_for_runtime(launch, configured);
    if (launch.bios_image.empty()) {
        std::fputs("tessarune: no BIOS selected; exiting.\n", stderr);
        return EXIT_FAILURE;
    }

    // The game's demands are on the player's own disc; mods may have derived another one from it.
    std::string error;
    if (!TessaruneV4::required_original_disc_matches(launch.session_disc, &error)) {
        std::fprintf(stderr, "tessarune: %s\n", error.c_str());
        return EXIT_FAILURE;
    }
    const std::filesystem::path derived = TessaruneV4::mod_runtime_effective_disc_path();
    if (!derived.empty()) {
        std::printf("tessarune: stock disc remains %s; mounting private mod cache %s\n",
                    launch.session_disc.c_str(), derived.c_str());
        launch.session_disc = derived;
    }
    TessaruneV4::mod_runtime_set_mounted_disc_resolver(nullptr, nullptr);
    psx_disc_tray_reset_session();

    std::printf("tessarune runtime: loading BIOS from %s\n", launch.bios_image.c_str());
    psx_cycles_reset_for_boot();
    starvation_ring_reset();
    present_session_reset();
    psx_netplay_cold_reset();
    s_frame_count = 0;
    g_debug_current_func_addr = 0;
    g_debug_last_store_pc = 0;
    g_call_unit_depth = 0;
    g_psx_dispatch_depth = 0;
    memory_init(launch.bios_image.c_str());
    return std::nullopt;
}
