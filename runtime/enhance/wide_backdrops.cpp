#include "enhance/wide_backdrops.h"

#include <algorithm>
#include <cstdlib>

#include "core/memory/address_map.h"
#include "core/time/frozen_time.h"
#include "enhance/wide_tags.h"
#include "enhance/widescreen_state.h"
#include "gpu/draw_command.h"
#include "gpu/gpu_registers.h"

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
uint64_t g_ws_world_frame = FrameStreak::NEVER;

namespace {

struct {
    // Since this frame's first shape.
    uint64_t frame = FrameStreak::NEVER;
    uint32_t shapes = 0, stretched = 0, matched = 0, matched_tagged = 0;
    uint32_t lowest = UINT32_MAX, highest = 0;
} s;

void begin_frame() {
    g_bdg_prims = s.shapes;
    g_bdg_applied = s.stretched;
    g_dbg_match_n = s.matched;
    g_dbg_match_tagged = s.matched_tagged;
    g_bdg_src_lo = s.lowest <= s.highest ? s.lowest : 0;
    g_bdg_src_hi = s.highest;
    s.frame = s_frame_count;
    s.shapes = s.stretched = s.matched = s.matched_tagged = 0;
    s.lowest = UINT32_MAX;
    s.highest = 0;
}

// What the debug server asks for, to see which shapes it is.
bool is_chosen(const DrawCommand& command) {
    enum { BY_ADDRESS = 1, BY_PALETTE, BY_PAGE, TAGGED, TEXTURED_UNTAGGED, TEXTURED, ALL, PLAIN };
    const bool textured = command.has(DRAW_TEXTURED), tagged = wide_is_tagged(command.source);
    const uint32_t address = psx_physical(command.source);
    const uint32_t palette = uint32_t(command.clut_x / 16 | command.clut_y << 6);
    const bool chosen = [&] {
        switch (g_dbg_mode) {
            case BY_ADDRESS:
                return address >= g_dbg_lo && address <= g_dbg_hi;
            case BY_PALETTE:
                return textured && palette == g_dbg_clut;
            case BY_PAGE:
                return textured && (command.texpage & 0x1FFu) == (g_dbg_clut & 0x1FF);
            case TAGGED:
                return tagged;
            case TEXTURED_UNTAGGED:
                return textured && !tagged;
            case TEXTURED:
                return textured;
            case ALL:
                return true;
            case PLAIN:
                return !textured;
            default:
                return false;
        }
    }();
    s.matched += chosen;
    s.matched_tagged += chosen && tagged;
    return chosen;
}

bool lies_on_screen(const DrawCommand& command) {
    const int reach = int(g_ws_bd_phase_thresh);
    return command.bounds.x0 >= ws_disp_x() - reach &&
           command.bounds.x1 <= ws_disp_x() + ws_disp_w() + reach;
}

WideBackdrop find_part(const DrawCommand& command) {
    const bool textured = command.has(DRAW_TEXTURED),
               world_began = g_ws_world_frame == s_frame_count;
    const auto whole_if = [](bool holds) {
        return holds ? WideBackdrop::WHOLE : WideBackdrop::NONE;
    };
    if (widescreen.game.nw_flat_backdrop && !textured) {
        return WideBackdrop::WHOLE;
    }
    if (g_dbg_mode) {
        return whole_if(is_chosen(command));
    }
    if (widescreen.game.nw_textured_edges && textured && command.shape == DRAW_POLYGON) {
        return WideBackdrop::BESIDE_SCREEN;
    }
    if (widescreen.game.nw_phase_backdrop) {
        return whole_if(ws_comes_before_world());
    }
    if (g_ws_bd_phase_mode) {
        return whole_if(!world_began && wide_is_tagged(command.source));
    }
    return whole_if(g_ws_bd_phase_thresh && lies_on_screen(command) &&
                    !wide_is_tagged(command.source));
}

}  // namespace

bool ws_comes_before_world() {
    return widescreen.game.nw_phase_backdrop && g_ws_world_frame != s_frame_count;
}

WideBackdrop ws_backdrop_part(const DrawCommand& command) {
    if (!g_ws_bd_stretch_on || command.shape == DRAW_LINE || ws_draw_area_margin() == 0) {
        return WideBackdrop::NONE;
    }
    if (s.frame != s_frame_count) {
        begin_frame();
        g_bdg_cur = 1;
        g_bdg_base = gpu.draw_area_left;
        g_bdg_w = ws_nw_present_width();
        g_bdg_off = uint32_t(ws_nw_configured_offset());
    }
    const WideBackdrop part = find_part(command);
    ++s.shapes;
    if (part != WideBackdrop::NONE) {
        ++s.stretched;
    } else if (command.source != GPU_NO_SOURCE) {
        s.lowest = std::min(s.lowest, command.source);
        s.highest = std::max(s.highest, command.source);
    }
    return part;
}

int ws_stretched_column(int x, WideBackdrop part) {
    const int64_t width = ws_disp_w(), wide = width + 2 * ws_nw_configured_offset();
    const int centre = ws_disp_x() + int(width / 2), distance = std::abs(x - centre);
    const uint32_t percent =
        part == WideBackdrop::BESIDE_SCREEN ? g_ws_tex_edge_pct : g_ws_bd_stretch_pct;
    const int64_t times = percent ? percent : wide, by = percent ? 100 : width;
    // Up to here nothing moves: so much of the stretched picture is the screen.
    const int64_t still = part == WideBackdrop::BESIDE_SCREEN ? wide * by / (2 * times) : 0;
    if (distance <= still) {
        return x;
    }
    const int moved = int(still + ((distance - still) * times + by / 2) / by);
    return x < centre ? centre - moved : centre + moved;
}

// A render pass draws a frame again, from its start.
void gpu_ws_begin_linked_list() {
    gp0_ot_rank = -1;
    if (g_psx_render_pass_active) {
        g_ws_world_frame = FrameStreak::NEVER;
    }
}

void gpu_ws_end_linked_list() {
    gp0_ot_rank = -1;
}

void gpu_ws_restore_linked_list_rank(int32_t rank) {
    gp0_ot_rank = rank;
}
