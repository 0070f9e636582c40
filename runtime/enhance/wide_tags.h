// What mods know about single GPU packets, for wide pictures: parts of the head-up display, of the
// world, of the backdrop. A packet is named by the guest address of its node in the ordering table,
// in every frame anew: a tag holds for the next two frames, and only while the packet's words stay
// the same. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Each returns 0 when the packet, or what it holds, does not fit.

// `side`: -1 moves it with the left edge, 0 keeps it in the middle, 1 moves it with the right edge.
// The other form is for parts that went through the game's projection.
int psx_mod_anchor_hud_primitive(uint32_t node, int side);
int psx_mod_anchor_hud_primitive_projected(uint32_t node, int side);

int psx_mod_tag_hud_primitive(uint32_t node, int side);        // whatever its words are
int psx_mod_tag_world_primitive(uint32_t node, int is_world);  // stays where it is
int psx_mod_tag_background_primitive(uint32_t node);           // stretched over the margins
int psx_mod_tag_screen_mask_quad(uint32_t node);  // a bar that reaches into the margins
int psx_mod_tag_radial_screen_mask_quad(uint32_t node, float scale);  // around the middle, 1 to 64
int psx_mod_tag_repeat_rect(uint32_t node, int period);               // goes on in the margins
int psx_mod_tag_black_reveal_rect(uint32_t node);  // the margins beside it are cleared
// Draws an earlier picture over this one: in the margins, that picture's own margins.
int psx_mod_tag_feedback_rect(uint32_t node);

// For pictures that are stretched when they are shown: the packet keeps its shape, and so its
// distance from a column of the screen. Null: refused.
const void* gpu_ws_tag_screen_prim(uint32_t node, int column);
// The same for a strip of tiles, each `tile` texels wide, which goes on every `step` columns.
const void* gpu_ws_tag_tiled_strip(uint32_t node, int column, int step, int tile);
// Its part from `x0` to `x1` reaches from one column's surroundings to those of another.
const void* gpu_ws_tag_stretched_prim(uint32_t node, int x0, int x1, int left, int right);

// A function of the game's begins that draws a sprite, as game.toml tells: a0 is its packet. In a
// stretched picture the sprite keeps its distance from the column that stands in guest memory, at
// the address that game.toml names. Where pictures have margins it stays with the world.
void psx_ws_sprite_tag(CPUState* cpu);

// Whether the GTE has projected a vertex to this place of the screen in the last eight frames; it
// is noted while tracking is on.
void psx_mod_set_gte_sxy_tracking(int on);
int psx_mod_gte_sxy_recent(int x, int y);

// Which ordering tables a game is filling: code of mods that follows a certain engine notes their
// addresses where the game hands them over, and asks here when it adds packets of its own.
// Addresses that cannot be such a table are ignored. The tags are four letters, in the order in
// which they stand in memory.
void psx_qv_note_wood_batch_ot(uint32_t address);
void psx_qv_note_wood_batch_ot_tagged(uint32_t address, uint32_t tag);
uint32_t psx_qv_wood_batch_ot(void);  // the tagged one that matters most, else the last; 0: none

void psx_qv_note_sibling_ot_hint(uint32_t address);
uint32_t psx_qv_sibling_ot_hint(void);

// Columns on each side that the game shall fill, and those of the whole picture.
int psx_mod_widescreen_x_margin(void);
int psx_mod_widescreen_view_x_margin(void);

// Moves the view to the side, as far as its margin. Off: it follows the game's camera, where known.
void psx_mod_set_widescreen_view_anchor(int on, int columns);

// Games that draw a scrolling backdrop in columns draw those of the margins, too.
void psx_mod_set_adaptive_backdrop_preload(int on);

PSX_C_END

#ifdef __cplusplus

#include <initializer_list>

enum class WideTag {
    SCREEN,
    SPRITE,
    HUD,
    HUD_PROJECTED,
    ROLE,
    WORLD,
    BACKGROUND,
    SCREEN_MASK,
    RADIAL_MASK,
    REPEAT,
    REVEAL,
    FEEDBACK,
    COUNT
};

void wide_tags_roll_back();  // those that a render pass has set
void wide_tags_forget();

extern uint32_t g_wide_tags_used;  // a bit for each kind that was ever given

// The tag's value for the command at `source`, or null.
const float* wide_find_tag(WideTag tag, uint32_t source, const uint32_t* words, int count);
inline const float* wide_tag(WideTag tag, uint32_t source, const uint32_t* words, int count) {
    return g_wide_tags_used >> int(tag) & 1 ? wide_find_tag(tag, source, words, count) : nullptr;
}

// What a packet keeps its distance from, while its picture is stretched.
struct WideScreenTag {
    int column;         // on the left, where there are two
    int right, x0, x1;  // of the part between them; x0 = x1: there is only one
    int step, tile;     // of a strip; 0: none
};
const WideScreenTag* wide_screen_tag(uint32_t source, const uint32_t* words, int count);

// The same for what a function of the game's drew (psx_ws_sprite_tag).
const WideScreenTag* wide_find_sprite(uint32_t source);
inline const WideScreenTag* wide_sprite_tag(uint32_t source) {
    return g_wide_tags_used >> int(WideTag::SPRITE) & 1 ? wide_find_sprite(source) : nullptr;
}

// Somehow, lately; whatever its words are.
bool wide_finds_any_tag(uint32_t source);
inline bool wide_is_tagged(uint32_t source) {
    return g_wide_tags_used && wide_finds_any_tag(source);
}

// Whether a packet about which nothing is known counts to the head-up display by its place; and
// whether it lies where game.toml says that all do. Those stay where they are when the view moves.
bool wide_goes_to_corner(uint32_t source, bool is_rectangle);
bool wide_is_left_hud(uint32_t source);

// Since the program's start.
struct WideTagStats {
    uint64_t tags = 0, refused = 0;
    uint64_t found = 0, too_old = 0, changed = 0;  // when the tagged command was drawn
    uint64_t last_tag = 0, last_found = 0;         // frames
};
WideTagStats wide_tag_stats(std::initializer_list<WideTag> kinds);

#endif
