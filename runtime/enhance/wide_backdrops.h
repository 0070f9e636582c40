// How backdrops are stretched over a wide picture, and which primitives the debug server selects.
// Emulation thread only.
#pragma once

#include <stdint.h>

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

struct DrawCommand;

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
