#include "enhance/widescreen_primitives.h"

uint32_t g_ws_bd_stretch_on = 1;
uint32_t g_ws_bd_stretch_pct;
uint32_t g_ws_bd_phase_mode;
uint32_t g_ws_bd_phase_thresh;
uint32_t g_ws_tex_edge_pct;
int32_t g_ws_bd_margin;
int32_t g_ws_bd_from_interp;
uint32_t g_ws_backdrop_lo, g_ws_backdrop_hi;
uint32_t g_dbg_mode, g_dbg_lo, g_dbg_hi, g_dbg_clut;
uint32_t g_dbg_match_n, g_dbg_match_tagged;
uint32_t g_bdg_applied, g_bdg_prims, g_bdg_cur, g_bdg_base, g_bdg_w, g_bdg_off;
uint32_t g_bdg_src_lo, g_bdg_src_hi;
int32_t gp0_ot_rank = -1;

void gpu_ws_begin_linked_list() {
    gp0_ot_rank = -1;
}

void gpu_ws_end_linked_list() {
    gp0_ot_rank = -1;
}

void gpu_ws_restore_linked_list_rank(int32_t rank) {
    gp0_ot_rank = rank;
}
