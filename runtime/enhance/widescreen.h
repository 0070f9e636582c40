// Pictures wider than the console's: how this game may be shown wide, whether the current scene is,
// and by how many pixels. Start-up configures it, the GPU, the renderers and the frontend ask.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- Configuration ----

extern int g_wide_pictures;         // there may be some: the mode is not WIDESCREEN_OFF
extern int g_wide_judges_polygons;  // some are moved although nobody tagged them, see below

enum { WIDESCREEN_OFF = 0, WIDESCREEN_SQUASH, WIDESCREEN_NATIVE_WIDE };

// How the display is shaped, and how pictures of that shape are made. What the game needs for it
// stands in enhance/widescreen_game.h.
void gpu_ws_configure(int aspect_width, int aspect_height, int mode);

void gpu_ws_set_local_view_only(int on);

// Plugins decide whether a scene is shown at 4:3; null removes the callback.
void gpu_ws_set_native_scene_predicate(int (*predicate)(void));
void psx_mod_set_world_scene_predicate(int (*predicate)(void));
void psx_mod_set_retained_scene_predicate(int (*predicate)(void));

// Guest words that hold the camera's x, its bounds and whether they count.
void gpu_ws_set_view_anchor(uint32_t camera, uint32_t minimum, uint32_t maximum, uint32_t enable);
void gpu_ws_set_view_bounds_override(int on, int minimum, int maximum);  // instead of these words
void gpu_ws_set_manual_view_anchor(int on, int pixels);
void gpu_ws_set_adaptive_backdrop_preload(int on);
void gpu_ws_set_margin_override(int pixels);  // negative: none
void gpu_ws_set_nw_hud_tag_rects(int on);     // with nw_hud_corners: those that have tags, too

// ---- The native-wide surface ----

// Tells the renderer the surface that the present state needs.
void ws_nw_sync_target(void);

// ---- What holds now ----

int psx_ws_x_margin(void);           // extra guest pixels on each side
int psx_ws_x_margin_320(void);       // the same for a screen of 320 pixels
int psx_ws_activation_margin(void);  // the same for objects that only come into play
void gpu_ws_get_aspect(int* width, int* height);
int gpu_ws_present_native_43(void);  // the scene is shown at 4:3
int gpu_ws_precise_nclip_enabled(void);
int gpu_ws_wants_precise_nclip(void);  // it is, whenever the picture is wide
int gpu_ws_local_view_only(void);
int ws_native_wide_active(void);
int ws_nw_configured_offset(void);  // extra pixels on each side of the native-wide surface
uint32_t ws_nw_extra(void);         // on both sides, 0 while shown at 4:3
uint32_t ws_nw_present_width(void);
int ws_view_enabled(void);
void ws_view_sample(void);  // follows the camera, once a frame
int ws_game_mode(void);     // the scene is play, and no menu
uint32_t gpu_ws_display_width(void);

typedef struct GpuWidescreenDebug {
    int32_t configured, active, game_mode, present_native_43;
    int32_t x_margin, activation_margin, squash_numerator, squash_denominator;
    int32_t mode, native_wide_extra, view_anchor, view_left, view_right, view_shift;
    int32_t view_padding[2];
    int32_t arranges_ui, ui_in_place;  // as it was configured
    uint64_t frame;
    // What tells scenes apart. Each frame is the last in which it was seen, or lies far ahead.
    uint64_t tagged_frame;                // a sprite of the interface
    uint64_t world_frame;                 // many projections, as in the frame before
    uint64_t spread_frame;                // polygons beyond the console's picture, likewise
    uint32_t projections, wide_polygons;  // in the frame before this one
} GpuWidescreenDebug;

void gpu_ws_get_debug(GpuWidescreenDebug* debug);

// ---- Split screens ----

void gpu_ws_set_netplay_local_viewport(int on, int slot);

// 1 while the local half of a split screen is shown alone. Null pointers are skipped.
int ws_local_viewport_layout(int* base_x, int* width, int* present_width, int* extra);
int32_t psx_ws_local_viewport_width(int32_t width);  // what the game takes for its half's width
int ws_disp_x(void);                                 // of the local half, else 0
int ws_disp_w(void);                                 // of the local half, else of the display
uint32_t gpu_ws_netplay_local_viewport_base_x(void);
uint32_t gpu_ws_netplay_local_viewport_width(void);  // 0: none
int gpu_last_frame_vertical_split_screen(void);
int gpu_vertical_split_debug(int* active, int* left_age, int* right_age);

// ---- The GTE reports ----

void psx_ws_note_gte_project(int vertices);  // of this frame
void ws_note_projections(void);  // those that the GTE has counted since, before a frame ends
void gpu_ws_note_gte_sxy(int x, int y);

// ---- For the GPU's commands ----

enum { WIDE_POLYGON_REACH = 24 };  // columns beyond the screen, from which on it counts

void ws_note_wide_polygon(int left, int right);
// Of the columns between which it lies; nearly all lie on the console's screen.
static inline void ws_note_polygon(int left, int right) {
    if (left < -WIDE_POLYGON_REACH || right > 256) {
        ws_note_wide_polygon(left, right);
    }
}

// The picture goes dark or a level begins: the margins of games that draw nothing there at first
// must not show the scene before.
void ws_clear_reveal(void);

int gpu_ws_arranges_ui(void);  // the interface's parts are looked for and squeezed
int gpu_ws_ui_stays_in_place(void);
int gpu_ws_ui_may_be_dense(void);        // many parts in front are a menu's
int gpu_ws_ui_serves_two_players(void);  // side by side

void ws_forget_scenes(void);  // with the GPU's reset: what was seen, and what mods said of packets

// What a wide picture does to shapes that are no part of the world.
typedef struct WidePlacement {
    int32_t squash_numerator, squash_denominator;  // of the picture when it is shown; 1, 1: none
    int32_t margin;         // columns on each side of a native-wide surface, else 0
    int32_t shift;          // of the world in it, to the right; the interface stays where it is
    int32_t proportional;   // interface parts shrink in height, too
    int32_t hud_in_thirds;  // rectangles that nobody knows keep to the nearest edge, or the middle
    int32_t stretches_backdrops;
} WidePlacement;
int gpu_ws_get_placement(WidePlacement* placement);  // 0: nothing changes

int psx_ws_backdrop_x(int x);  // where a column of a backdrop lies then

void ws_follow_layer(uint32_t source);     // before a packet, while g_bg2d_has_views
int ws_draw_area_margin(void);             // what the surface being drawn into has on each side
void ws_clear_margins(int top, int rows);  // ... become black
int ws_draw_area_reach(void);  // how far beside the drawing area something may still be seen

PSX_C_END
