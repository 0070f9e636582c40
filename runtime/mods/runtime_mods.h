// The mods of this process: the catalog, the plan in force, and what plugins added to the disc. For
// the files of this folder only; everybody else asks through mod_session.h, disc_hooks.h and
// hooks.h. No lock: the launcher's commit and the emulation thread never run at once.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "guest/cpu_state.h"
#include "mods/package_manager.h"
#include "mods/plan.h"

namespace TessaruneV4 {

struct RuntimeMods {
    // Data sectors behind the end of the disc.
    struct DiscExtent {
        uint32_t start = 0;
        uint32_t count = 0;
        const uint8_t* data = nullptr;  // `count` sectors of 2336 bytes, not owned
    };

    // Bytes of a directory record that lead to a replaced file.
    struct DerivedDiscPatch {
        uint64_t offset = 0;  // in the disc seen as 2048 bytes for each sector
        std::vector<uint8_t> bytes;
    };

    struct AudioTrack {
        uint32_t start = 0;
        uint32_t count = 0;
        uint32_t source_lba = 0;        // on the mounted disc, when `data` is null
        const uint8_t* data = nullptr;  // `count` sectors of 2352 bytes, not owned
    };

    // Indexes into the plan's writes or overlays, by sector, in plan order.
    using SectorIndex = std::map<uint32_t, std::vector<size_t>>;

    std::vector<DiscExtent> disc_extents;
    std::vector<DerivedDiscPatch> derived_disc_patches;
    std::vector<std::vector<uint8_t>> replacement_buffers;  // what extents of replaced files hold
    std::vector<AudioTrack> audio_tracks;
    uint32_t base_sector_count = 0;  // of the disc itself; 0 while no extent follows it

    ModPackageManager package_manager;
    ModResolution committed_plan;  // in force
    ModResolution preview_plan;    // of the selection as it stands: what the launcher shows

    SectorIndex writes_by_raw_sector;
    SectorIndex writes_by_user_sector;
    SectorIndex overlays_by_raw_sector;
    SectorIndex overlays_by_user_sector;

    std::string game_id;
    std::string last_error;
    std::string exe_digest;   // SHA-256 as text, as is the next one; empty: not known
    std::string disc_digest;  // of base_disc_path
    std::filesystem::path base_disc_path;
    std::filesystem::path effective_disc_path;  // of the derived disc; empty: the player's own

    std::vector<uint8_t> changed_code;  // what states keep of the plan's changes to the executable
    std::vector<uint8_t> loaded_code;   // the same, of the state that is being loaded

    uint32_t apply_pc = 0;              // physical address at which the executable is patched
    uint64_t selection_generation = 1;  // counts changes of the selection

    bool change_refused = false;         // of the selection: the last one, for `last_error`
    bool initialized = false;            // catalog and selection were read
    bool plan_committed = false;         // perhaps an empty one
    bool main_writes_applied = false;    // to the executable in RAM
    bool main_writes_rejected = false;   // it was not the expected one: never applied in this run
    bool disc_patches_enabled = false;   // the drive sees the plan's disc
    bool disc_overlay_disabled = false;  // the disc was not the expected one
    bool own_view_only = false;          // a match runs; the plan only changes the own picture

    // Around every call of plugin code:
    bool activating = false;                               // the disc may be changed
    const ModResolution::Plugin* active_plugin = nullptr;  // in committed_plan
    CPUState* active_cpu = nullptr;
    bool finish_requested = false;  // the hook ended its guest function
};

// Created on first use.
inline RuntimeMods& runtime_mods() {
    static RuntimeMods mods;
    return mods;
}

}  // namespace TessaruneV4
