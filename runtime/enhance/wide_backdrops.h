// How backdrops are stretched over a wide picture, which primitives the debug server selects, and
// which scenes are better left narrow.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "gpu/draw_command.h"

// How a backdrop is stretched over the wider picture. Percentages of 0 mean: by the aspect.
extern uint32_t g_ws_bd_stretch_on;
extern uint32_t g_ws_bd_stretch_pct;
extern uint32_t g_ws_bd_phase_mode;
extern uint32_t g_ws_bd_phase_thresh;  // pixels
extern uint32_t g_ws_tex_edge_pct;
extern int32_t g_ws_bd_margin;  // -2 adaptive, -1 whole rows, 0 off, else pixels

// The game's backdrop data in guest memory, found by interpreted code.
extern int32_t g_ws_bd_from_interp;
extern uint32_t g_ws_backdrop_lo, g_ws_backdrop_hi;

// Which primitives the debug server selects by hand, and how many matched in the last frame.
extern uint32_t g_dbg_mode, g_dbg_lo, g_dbg_hi, g_dbg_clut;
extern uint32_t g_dbg_match_n, g_dbg_match_tagged;

// What was stretched in the last frame, of how many shapes; the display buffer that they were drawn
// for, its width and its margins; and the packets that were no backdrop.
extern uint32_t g_bdg_applied, g_bdg_prims, g_bdg_cur, g_bdg_base, g_bdg_w, g_bdg_off;
extern uint32_t g_bdg_src_lo, g_bdg_src_hi;

// Position in the ordering table of the list that DMA walks, counted by its empty nodes; -1: none.
extern int32_t gp0_ot_rank;
void gpu_ws_begin_linked_list(void);
void gpu_ws_end_linked_list(void);
void gpu_ws_restore_linked_list_rank(int32_t rank);

// The last bounds of backdrops that were moved outwards, for the debug server: the members of one
// JSON object, without braces. Returns the length.
int psx_ws_backdrop_ring_json(char* text, int size);

// Which part of a shape is stretched over the margins of a native-wide picture, when nothing else
// is known about it (the keys nw_... of [widescreen]).
enum class WideBackdrop { NONE, WHOLE, BESIDE_SCREEN };
WideBackdrop ws_backdrop_part(const DrawCommand& command);
int ws_stretched_column(int x, WideBackdrop part);  // where it lies then

// The last frame in which a shaded polygon was drawn.
extern uint64_t g_ws_world_frame;
// All that is drawn now is backdrop, since the game draws its world later (see
// nw_phase_backdrop).
bool ws_comes_before_world();

// ---- Walls of sprites ----
//
// Scenes without a world are often drawn as a wall of sprites that ends where the console's screen
// does. In a wide picture their margins would stay empty, so they are better shown at 4:3. This
// finds them by what textured rectangles cover in each frame.

extern int g_backdrops_watched;    // while pictures are wide
extern uint64_t g_backdrop_frame;  // the last one whose wall is known

// The wall ended too early in this frame or the last ones, and not for the first time.
int backdrop_ends_early(void);

typedef struct BackdropFindings {
    uint64_t frame;  // that they are from
    uint32_t rectangles;
    int32_t left, right;  // between which they lay
    int32_t margin;       // of the picture on each side
    int32_t covers_screen, ends_early;
    uint32_t screen_percent, left_percent, right_percent;  // covered
    uint64_t last_early_frame, confirmed_frame;
    uint32_t evaluations, early_frames;
} BackdropFindings;
BackdropFindings backdrop_findings(void);

// For each drawing command as the guest wrote it, until g_backdrop_frame is this frame. `counts`:
// it may be a piece of such a wall.
void backdrop_watch(const DrawCommand& command, bool counts);
