// Games that draw scrolling backdrops from a ring of tile columns, and refill it as the camera
// moves: in a wide picture they draw and fetch more columns, but never any beyond the backdrop's
// end. Code of mods calls these functions where the game works out its columns (`widescreen.bg2d`
// in game.toml names the places and the layout). Coordinates are pixels; a column has 16. Emulation
// thread only.
#pragma once

#include <stdint.h>

#include "enhance/wide_backdrops.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Each returns what takes the place of the game's own number.
int32_t psx_ws_bg2d_cols(int32_t count);                     // that are drawn
int32_t psx_ws_bg2d_startcol(int32_t column, int32_t mask);  // the first one in the ring
int32_t psx_ws_bg2d_startx(int32_t x);                       // where it is drawn
int32_t psx_ws_bg2d_stream_left(int32_t x);                  // where new columns come in
int32_t psx_ws_bg2d_stream_right(int32_t x);
int32_t psx_ws_bg2d_undercap(int32_t count, int32_t cap);  // 1: more packets may be made

// ---- Layers of their own ----

typedef struct Bg2dView {
    int32_t left, right;  // columns of pixels that are seen beyond the console's picture
    int32_t shift;        // of the layer, to the right
    int32_t left_pad, right_pad;
} Bg2dView;

// Around the packets of a layer (0 to 7): they are shown where its view says. `bounded` has a bit
// for each layer that ends somewhere. Begin returns 0 while the picture's view does not move.
int gpu_ws_bg2d_begin_view_layer(uint32_t layer, uint32_t packet, uint32_t bounded);
void gpu_ws_bg2d_end_view_layer(uint32_t layer, uint32_t packet);
int gpu_ws_bg2d_get_view(uint32_t layer, Bg2dView* view);  // the screen's width; 0: none

void gpu_ws_bg2d_set_parent_links(int on);  // layers scroll with others

// Guest memory, of psx_mod_gpu_dma_memory_alloc(), in which a mod keeps sprites of 16 x 16 pixels
// for whole backdrops: the game's own columns then stay as they are. Each is a record of 32 bytes,
// at an address that they divide:
//
//   0  the node in the ordering table     16  shift of its layer, to the right
//   4  GP0 command, of three words         20  columns of the layer that are never seen on the
//   left,
//      with 16 bits for x                  24  and on the right
//                                          28  PSX_BG2D_SPRITE, perhaps with PSX_BG2D_MIRRORED
//
// With PSX_BG2D_BANK_SPRITE, 16 holds the shift in its lower half, and above it the bank of a mod's
// texture (mods/texture_banks.h) whose colours come from the palette in VRAM, or 0.
void gpu_ws_bg2d_set_host_arena(uint32_t address, uint32_t size);  // 0: none
#define PSX_BG2D_SPRITE 0x5A564247u
#define PSX_BG2D_BANK_SPRITE 0x5A564248u
#define PSX_BG2D_MIRRORED 0x80000000u

// ---- One engine whose ring can be filled from the level's map ----

int32_t psx_ws_zevk_bg_cols(int32_t count);
int32_t psx_ws_zevk_bg_startcol(int32_t column);
int32_t psx_ws_zevk_bg_startx(int32_t x);
int32_t psx_ws_zevk_bg_stream_left(int32_t x);
int32_t psx_ws_zevk_bg_stream_right(int32_t x);
int32_t psx_ws_zevk_bg_undercap(int32_t count);
uint32_t psx_ws_zevk_bg_bufbase(uint32_t address);
void psx_ws_zevk_bg_stage_init(void);  // a level begins
void psx_ws_zevk_bg_refill_all(void);

void gpu_ws_zevk_set_freshfix(int on);  // fill the whole ring once a frame
int gpu_ws_zevk_freshfix_get(void);
int64_t gpu_ws_zevk_refill_cols(void);       // columns that were filled last
int64_t gpu_ws_zevk_validate(int64_t* bad);  // compares tiles with the map; returns how many

PSX_C_END

// ---- For the GPU --------------------------------------------------------------------------------

extern int g_bg2d_has_views;  // otherwise nobody needs to ask anything here

// The view of the layer that this packet belongs to; false: it belongs to none.
bool bg2d_view_of(uint32_t source, Bg2dView* view);
uint64_t bg2d_picture();  // counts what the game draws

bool bg2d_has_sprites();  // of a mod
struct Bg2dSprite {
    uint16_t bank;
    bool mirrored;
};
bool bg2d_sprite_at(uint32_t source, Bg2dSprite* sprite);  // false: the command is none of a mod's

// Whether the command may lie farther aside than the console can count.
bool bg2d_has_far_x(uint32_t source, const uint32_t* words, int count);
