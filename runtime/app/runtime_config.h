// What game.toml says about running the game besides its settings (settings/settings.h): lists, and
// what only some games need. Where it matters whether the file gave a value, the member is
// optional.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace TessaruneV4 {

struct RuntimeConfig {
    struct LanguageOption {
        std::string code;
        std::string label;
    };

    // Sectors that the drive delivers fast after one that the game always reads before them.
    struct WarmCdRoute {
        uint32_t arm_lba;
        std::vector<uint32_t> lbas;
        uint32_t instant_max_per_frame;
    };

    // One condition on guest RAM.
    struct GuestCycleScaleGatePred {
        uint32_t addr;
        uint32_t size;  // 1, 2 or 4 bytes
        uint32_t mask;
        uint32_t value;
    };

    struct {
        std::vector<LanguageOption> languages;
    } localization;

    struct {
        std::vector<WarmCdRoute> warm_cd_routes;
        std::string overlay_capture_persist_dir;
        std::optional<bool> turbo_loads;  // retired
        std::optional<bool> offer_turbo_loads;
        std::vector<uint32_t> idle_skip_store_counter_sites;
        std::optional<uint32_t> overlay_region_floor;
        std::vector<uint32_t> overlay_native_block;
    } runtime;

    struct {
        std::vector<GuestCycleScaleGatePred> guest_cycle_scale_gate;
    } timing;

    struct {
        std::string direct_shortcut;
        std::string direct_shortcut_button;
    } controller;
};

}  // namespace TessaruneV4
