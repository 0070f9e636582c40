// Places in the game's code that test what is on the screen, and would cut a wide picture off. The
// game's file names them (enhance/widescreen_game.h); its code then computes with wider bounds, be
// it interpreted or translated (core/code/interpreter_sites.h). Emulation thread only.
#pragma once

#include <stdint.h>

#include <vector>

#include "enhance/widescreen_game.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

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

struct WidescreenListedSite {
    uint32_t address;  // physical
    uint32_t lists;    // a bit for each that names it
};

struct WidescreenSites {
    std::vector<WidescreenListedSite> listed;  // ascending
    bool has_special = false;                  // more is to be asked than a number's size: records
                                               // of the game's, a plugin's sites, exact signs
};

const WidescreenSites& widescreen_sites();
void widescreen_list_sites(const WidescreenLocalViewport& viewport);  // of another game
