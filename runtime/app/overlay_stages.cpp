// Overlay code is prepared on a thread of its own while mods are read and the launcher comes up.
#include <cstdio>
#include <cstdlib>
#include <future>

#include "app/stages.h"
#include "codegen/overlay_worker.h"
#include "debug/launch_timing.h"
#include "frontend/hooks.h"
#include "launcher/launcher.h"
#include "settings/folders.h"
#include "settings/settings.h"

namespace {

// Made when the worker starts, so that a program that ends early waits for it before anything that
// it uses is gone.
std::future<const char*>& worker() {
    static std::future<const char*> worker;
    return worker;
}

OverlayWorkerInputs inputs_from(const LaunchState& launch) {
    const auto& settings = g_settings.runtime;
    const auto& config = launch.config.runtime;
    return {.folder = launch.folder(),
            .program_folder = running_program().parent_path(),
            .project_root = launch.project_root,
            .game_config = launch.game_config_path,
            .game_id = launch.game.id,
            .config_hash = launch.overlay_config_hash,
            .native_block = config.overlay_native_block,
            .capture_history = settings.overlay_capture_history,
            .capture_history_folder = config.overlay_capture_persist_dir,
            .backend = settings.overlay_backend,
            .gcc_command = settings.overlay_autocompile_cmd,
            .tcc_command = settings.overlay_autocompile_cmd_tcc};
}

}  // namespace

std::optional<int> start_overlay_worker(LaunchState& launch) {
    launcher_boot_timing_mark("host:pre_overlay_worker");
    if (g_settings.runtime.overlay_cache) {
        worker() = std::async(std::launch::async, prepare_overlays, inputs_from(launch));
    }
    return std::nullopt;
}

std::optional<int> join_overlay_worker(LaunchState&) {
    if (!worker().valid()) {
        return std::nullopt;
    }
    TessaruneV4::HostLaunchTimingScope timing(TessaruneV4::HostLaunchStage::OVERLAY_JOIN);
    try {
        if (const char* news = worker().get()) {
            std::fprintf(stderr, "tessarune: %s\n", news);
            host_osd_push(news, 8000);
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "tessarune: overlay cache init failed: %s\n", error.what());
        return EXIT_FAILURE;
    }
    timing.mark_ok();
    return std::nullopt;
}
