// Places in the game's code that test what is on the screen, and would cut a wide picture off.
// Start-up hands over the tables of game.toml; the game's code then computes with wider bounds, be
// it interpreted or translated (core/code/interpreter_sites.h). Addresses are guest addresses of
// instructions, with the word that must stand there. Each setter replaces its table and copies it.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include <vector>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

typedef struct WidescreenSite {
    uint32_t address;
    uint32_t expected;
} WidescreenSite;

typedef struct WidescreenMaskedRejectSite {
    uint32_t address;
    uint32_t expected;
    uint32_t reject_mask;
} WidescreenMaskedRejectSite;

typedef struct WidescreenCullKeepSite {
    uint32_t address;
    uint32_t expected;
    int32_t result;  // 0 or 1, whatever the instruction finds
} WidescreenCullKeepSite;

typedef struct WidescreenCullScaleSite {
    uint32_t address;
    uint32_t expected;
    uint32_t operand;     // 0: rs is scaled, 1: rt
    int32_t half_extent;  // pixels
} WidescreenCullScaleSite;

// A run of ANDs that folds one value for each vertex, and the branch that tests the result.
typedef struct WidescreenSxyCullSite {
    uint32_t vertex_count;  // 3 or 4; the arrays hold that many entries
    uint32_t fold_addresses[4];
    uint32_t fold_expected[4];
    uint32_t vertex_regs[4];
    uint32_t consumer_address;
    uint32_t consumer_expected;
} WidescreenSxyCullSite;

// The cone in front of the camera outside which the game drops objects.
typedef struct WidescreenAspectConeSite {
    uint32_t address;
    uint32_t expected;
    int32_t cosine_threshold;
    uint32_t object_reg, x_reg, z_reg, y_reg;
    int32_t queue_guard;
} WidescreenAspectConeSite;

typedef struct WidescreenAspectCone {
    uint32_t forward_addr;        // the camera's direction in guest memory
    uint32_t forward_offsets[3];  // of X, Z and Y
    uint32_t object_type_offset;  // bytes
    uint32_t hysteresis_pixels;
    uint32_t queue_reserve;  // entries that stay free in every queue
    uint32_t queue_count_addrs[3];
    uint32_t queue_capacities[3];
    uint32_t queue_type_masks[3];
} WidescreenAspectCone;

PSX_C_BEGIN

void gpu_ws_set_cull_screen_x_sites(const uint32_t* addresses, int count);
void gpu_ws_set_explicit_cull_sites(const uint32_t* bias, int bias_count, const uint32_t* slti,
                                    int slti_count, const uint32_t* range, int range_count);
void gpu_ws_set_bias_lower_cull_sites(const uint32_t* addresses, int count);
void gpu_ws_set_slti_lower_cull_sites(const uint32_t* addresses, int count);
void gpu_ws_set_negsub_cull_sites(const uint32_t* addresses, int count);
void gpu_ws_set_vxrange_cull_sites(const uint32_t* addresses, int count);
void gpu_ws_set_depth_cull_sites(const uint32_t* addresses, int count);
void gpu_ws_set_plane_nx_sites(const uint32_t* addresses, int count);
void gpu_ws_set_xclip_load_sites(const uint32_t* addresses, int count);
void gpu_ws_set_branch_cull_sites(const uint32_t* bltz, int bltz_count, const uint32_t* bgez,
                                  int bgez_count, const uint32_t* keep, int keep_count);
void gpu_ws_set_clip_edge_x_load_sites(const uint32_t* addresses, int count, int width);
void psx_ws_set_backdrop_sites(const uint32_t* addresses, int count);
void gpu_ws_set_sprite_functions(const uint32_t* addresses, int count);  // see psx_ws_sprite_tag

void gpu_ws_set_signed_x_bound_sites(const WidescreenSite* sites, int count);
void gpu_ws_set_packed_x_sites(const WidescreenSite* sites, int count);
void gpu_ws_set_angle_sites(const WidescreenSite* sites, int count);
void gpu_ws_set_masked_reject_sites(const WidescreenMaskedRejectSite* sites, int count);
void gpu_ws_set_cull_keep_sites(const WidescreenCullKeepSite* sites, int count);
void gpu_ws_set_cull_scale_sites(const WidescreenCullScaleSite* sites, int count);
void gpu_ws_set_sxy_cull_sites(const WidescreenSxyCullSite* sites, int count);
void gpu_ws_set_aspect_cone(const WidescreenAspectCone* cone, const WidescreenAspectConeSite* sites,
                            int count);

// Sites are also found by themselves, by the screen sizes that code compares with.
void gpu_ws_set_auto_hooks(int cull, int backdrop);
void gpu_ws_set_cull_imms(const uint32_t* widths, int width_count, const uint32_t* heights,
                          int height_count);

// ---- For plugins --------------------------------------------------------------------------------
// Branches that drop triangles by the sign of NCLIP. With "precise_nclip" in game.toml they see the
// sign that the triangle has in a wide picture, where corners far outside of the screen are not cut
// off. The functions that hold them are interpreted. Each call replaces its table.

// BLEZ reg: a triangle that the console finds infinitely thin stays when it faces the player.
void psx_mod_set_native_wide_nclip_zero_sites(const uint32_t* addresses, const uint32_t* words,
                                              int count);
// BLEZ, BGTZ, BLTZ or BGEZ of a register that holds MAC0.
void psx_mod_set_native_wide_nclip_sites(const uint32_t* addresses, const uint32_t* words,
                                         int count);
// The listed site tests the result of the NCLIP before the newest one.
void psx_mod_set_native_wide_nclip_previous_site(uint32_t address, uint32_t word);

// Triangles that were kept, or dropped, against the console's own decision.
uint64_t gpu_ws_native_wide_nclip_rescues(void);

PSX_C_END

// ---- What numbers of the game become on a wide picture ------------------------------------------
// Native code asks at its sites as interpreted code does (core/code/interpreter_sites.cpp).

PSX_C_BEGIN
int32_t psx_ws_screen_x_bound(int32_t bound);  // away from the middle, which is 0
uint32_t psx_ws_player_x_bound(uint32_t value);
int32_t psx_ws_depth_bound(int32_t bound);
int32_t psx_ws_plane_nx(int32_t value);  // of a plane at the side of the view
int32_t psx_ws_xclip_bound(int32_t bound);
int32_t psx_ws_angle_widen(int32_t angle);  // half a field of view; 4096 are a full turn
int32_t psx_ws_cull_scale(int32_t value, int32_t half_extent);
uint32_t psx_ws_cull_keep_result(uint32_t result, uint32_t forced);
int psx_ws_masked_reject(uint32_t value, uint32_t mask);
PSX_C_END

// ---- For core/code/interpreter_sites.cpp --------------------------------------------------------

// Whether more columns of scrolling backdrops are drawn, and a bound of theirs, moved outwards.
// `distance` is that between both bounds. Interpreted code tells where it is, for the debug server.
bool psx_ws_backdrop_preload();
int32_t psx_ws_backdrop_value(int32_t value, bool is_last, int32_t distance,
                              const CPUState* cpu = nullptr, uint32_t pc = 0);

// Whether the branch is taken, by the exact sign where there is one.
bool psx_ws_nclip_branch(uint32_t pc, uint32_t word, int32_t value, bool taken);

// What psx_ws_angle_widen was asked.
struct WideAngleCounts {
    uint64_t calls, unchanged;
    int32_t widest, widest_result;
};
WideAngleCounts ws_angle_counts();

enum WidescreenSiteList {
    WS_SCREEN_X,
    WS_BIAS,
    WS_BIAS_LOWER,
    WS_SLTI,
    WS_SLTI_LOWER,
    WS_RANGE,
    WS_NEGSUB,
    WS_VXRANGE,
    WS_DEPTH,
    WS_PLANE_NX,
    WS_XCLIP_LOAD,
    WS_BLTZ,
    WS_BGEZ,
    WS_BRANCH_KEEP,
    WS_CLIP_EDGE_X_LOAD,
    WS_BACKDROP_X,
    WS_VIEWPORT_WIDTH,
    WS_SPRITE_FUNCTION,
    WIDESCREEN_SITE_LISTS
};

struct WidescreenListedSite {
    uint32_t address;
    uint32_t lists;  // a bit for each that names it
};

// Addresses are physical.
struct WidescreenSites {
    std::vector<WidescreenListedSite> listed;  // ascending
    bool has_special = false;                  // other sites than these lists name: the following,
                                               // or a plugin's
    std::vector<WidescreenSite> signed_x_bounds, packed_x, angles;
    std::vector<WidescreenMaskedRejectSite> masked_rejects;
    std::vector<WidescreenCullKeepSite> cull_keeps;
    std::vector<WidescreenCullScaleSite> cull_scales;
    std::vector<WidescreenSxyCullSite> sxy_culls;
    int32_t clip_edge_width = 320;
    bool finds_culls = false;               // also code that compares with one of each:
    std::vector<uint32_t> widths, heights;  // of the screen
    bool finds_backdrops = false;           // code that scrolls them
};

const WidescreenSites& widescreen_sites();
void widescreen_sites_changed();  // other tables of sites did
