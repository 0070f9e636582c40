// game.toml: the one game that this program runs, and what the runtime must know of its code. Read
// once at start-up; members are named after their tables and keys. Main thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "app/runtime_config.h"
#include "core/code/mod_code_sites.h"
#include "enhance/widescreen_primitives.h"
#include "enhance/widescreen_sites.h"
#include "settings/settings.h"

namespace TessaruneV4 {

// An instruction that the translation replaces.
struct RecompilerPatch {
    std::string id;
    uint32_t address;
    uint32_t expected;
    uint32_t replacement;
    std::string note;
};

struct GameConfig {
    using Addresses = std::vector<uint32_t>;  // guest addresses, in the file's order

    std::filesystem::path config_path;
    std::filesystem::path project_root;
    std::vector<std::string> remarks;  // for whoever wrote the file: names that nobody knows

    struct Game {
        std::string name = "Tessarune";  // without a configuration
        std::string id;
        std::string region;
        int32_t players = 1;
        std::string exe;
        uint32_t load_address = 0;
        uint32_t entry_pc = 0;
        uint32_t text_size = 0;
        uint32_t stack_base = 0;
        std::vector<std::string> discs;
        std::vector<std::string> disc_serials;
        std::optional<uint32_t> disc_crc;
        std::string disc_sha1;
        std::vector<std::string> required_disc_sha256;
        std::vector<std::string> required_disc_fps;  // table-of-contents fingerprints
    } game;

    struct Netplay {
        bool require_cue = false;
        int32_t required_tracks = 0;
        std::optional<int32_t> required_leadout_lba;
        std::string required_disc_fp;
        std::vector<std::string> required_disc_fps;
        std::string local_viewport;  // "" or "vertical_split"
        std::string local_viewport_aspect;
        std::string local_viewport_renderer;
        Addresses local_viewport_width_sites;
        uint32_t local_viewport_state_addr = 0;
        Addresses local_viewport_state_values;
        bool content_negotiation = false;
    } netplay;

    struct {
        std::string seeds;
        std::string bios_thunks;
        std::string bios_config;
        std::string out_dir;
        bool strict = true;
        std::string discovery = "whole-image";
        std::string out_stem;
        std::vector<RecompilerPatch> patches;
        Addresses mod_function_entry_funcs;
        Addresses mod_instruction_sites;
        Addresses hot_funcs;
        bool load_charge_batch = false;
        Addresses load_charge_batch_funcs;
    } recompiler;

    struct {
        Addresses funcs;
    } data_shards;

    // The game's own wait for the next picture.
    struct {
        uint32_t func = 0;
        uint32_t counter_addr = 0;
        uint32_t gpustat_ptr_addr = 0;
        uint32_t timer1_ptr_addr = 0;
        uint32_t timer1_cache_addr = 0;
        Addresses event_horizon_sites;
        Addresses event_horizon_extra_sites;
        bool event_horizon_any = false;
    } vsync_query;

    struct AspectCone : WidescreenAspectCone {
        AspectCone() : WidescreenAspectCone{.forward_offsets = {0, 2, 4}} {}
        uint32_t object_reg = 0, x_reg = 0, z_reg = 0, y_reg = 0;  // of sites that name none
        std::vector<WidescreenAspectConeSite> sites;
    };

    struct Cull {
        Addresses bias_sites, bias_lower_sites, range_sites, a1_sites, screen_x_sites, slti_sites,
            slti_lower_sites, bltz_sites, negsub_sites, vxrange_sites, depth_sites, plane_nx_sites,
            xclip_load_sites, nclip_keep_sites, nclip_exact_sites, branch_keep_sites, bgez_sites,
            clip_edge_x_load_sites;
        uint32_t clip_edge_width = 0;
        std::vector<WidescreenMaskedRejectSite> masked_reject;
        std::vector<WidescreenSite> packed_x;
        std::vector<WidescreenCullKeepSite> keep;
        std::vector<WidescreenSxyCullSite> sxy;
        std::vector<WidescreenCullScaleSite> scale;
        std::vector<WidescreenSite> angle;
        AspectCone aspect_cone;
        uint32_t guard_pixels = 0;
        uint32_t activation_guard_pixels = 0;
        std::vector<uint32_t> screen_w_imms = {320, 321};
        std::vector<uint32_t> screen_h_imms = {224, 241};
        bool auto_screen_x = false;
        bool auto_backdrop = false;

        // The width of the clip edges that the game loads.
        uint32_t effective_clip_edge_width() const {
            return clip_edge_width         ? clip_edge_width
                   : screen_w_imms.empty() ? 320
                                           : screen_w_imms.front();
        }
    };

    // How one game streams its tiled backdrop; sites of 0 are absent.
    struct Background2d : WidescreenBackground2d {
        Background2d()
            : WidescreenBackground2d{.layer_base = 0x800971F8,
                                     .ring_base = 0x800A21B8,
                                     .map_size_addr = 0x800CD338,
                                     .layer_stride_addr = 0x8008EC10,
                                     .ring_cols = 64,
                                     .layer_count = 3,
                                     .layer_struct_stride = 84,
                                     .packet_cap = 1000} {}
        uint32_t count_site = 0, startcol_site = 0, startx_site = 0, stream_left_site = 0,
                 stream_right_site = 0, bufbase_site = 0, cap_site = 0, init_func = 0;
    };

    struct {
        Addresses sprite_tag_funcs;
        uint32_t sprite_anchor_addr = 0;
        bool hud_sprt_squash = false;
        bool auto_ui_squash = false;
        bool auto_ui_in_place = false;
        bool auto_ui_proportional = false;
        bool full_2d = false;
        bool gte_game_mode = false;
        bool precise_nclip = false;
        uint32_t gameplay_state_addr = 0;
        Addresses gameplay_state_values;
        bool native_wide = true;
        bool nw_hud_corners = false;
        uint32_t nw_left_hud_packet_lo = 0, nw_left_hud_packet_hi = 0;
        bool nw_backdrop = false;
        bool clear_reveal = false;
        bool nw_flat_backdrop = false;
        bool nw_phase_backdrop = false;
        bool nw_textured_edges = false;
        int32_t nw_textured_edge_scale = 0;  // percent
        bool nw_full_mirror = false;
        std::vector<WidescreenSite> signed_x_bound;
        bool offer = true;  // the choice of a wide picture
        bool offer_ultrawide = false;
        bool adaptive_view = false;
        Cull cull;
        Background2d bg2d;
        struct {
            Addresses x_sites, unsquash_funcs;
        } backdrop;
        struct {
            Addresses call_sites;
        } dome;
    } widescreen;

    SettingsLayer settings;
    RuntimeConfig runtime;
    std::vector<DrawDistanceSite> draw_distance_clamp;
    std::vector<ModImmediateSite> mod_immediate_sites;
};

// Throws at the first thing that is missing or wrong, with a text for the player.
GameConfig load_game_config(const std::filesystem::path& path);

// One number for everything in the file that changes generated code: libraries that were compiled
// under another one are not used. The order inside the file's lists does not matter.
uint32_t overlay_codegen_config_hash(const GameConfig& config);

// Whether the instruction is one that computes with the register, so that capping it has an effect.
bool draw_distance_clamp_reads(uint32_t instruction, uint32_t reg);

// What is wrong with a site; null when nothing is.
const char* mod_immediate_site_error(const ModImmediateSite& site);

}  // namespace TessaruneV4
