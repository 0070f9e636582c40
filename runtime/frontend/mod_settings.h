// How mods change presentation and timing for the session that is starting or running. Each call
// checks its arguments, says what it did on standard output or error, and returns 1, or 0 when it
// refused. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// What a controller policy decides from. It returns 1 for an analog pad and 2 for a digital one.
typedef struct PsxModPolicyInput {
    uint32_t struct_size;  // 48
    uint32_t player;       // 1 or 2
    uint32_t player_index;
    uint32_t default_mode;  // 1 analog, 2 digital
    uint32_t mode_hint;     // the same
    uint32_t stick_moved;
    uint32_t dpad_held;
    uint32_t buttons;
    uint32_t left_x, left_y, right_x, right_y;
} PsxModPolicyInput;

typedef uint32_t (*PsxModControllerPolicy)(const PsxModPolicyInput* state);

// Decides for one pad whether the game sees an analog or a digital one.
typedef struct PsxModPadPolicy {
    PsxModControllerPolicy decide;  // null: none
    uint32_t initial_mode;          // 1 analog, 2 digital
    uint32_t configurable;          // the game may reconfigure the pad
} PsxModPadPolicy;

// Rumble on the player's gamepad that the game did not ask for. It counts for a few frames.
typedef struct PsxModRumble {
    uint32_t pending;
    uint32_t small_motor;  // 0 or 1
    uint32_t large_motor;  // 0 to 255
    uint64_t frame;        // of the request
} PsxModRumble;

// What mods asked for in this session, where start-up and the frontend act on it; -1: nothing.
typedef struct PsxModOverrides {
    int pad_mode[2];  // 1 analog, 2 digital
    int texture_filter;
    int disc_speed;             // divisor
    int instant_rate;           // sectors for each frame
    int load_acceleration;      // factor; 0: no limit
    int load_release_frames;    // while `load_acceleration` is given
    int native_vblank_fps;      // 0: no limit
    uint32_t direct_shortcuts;  // bit for each shortcut that needs no Back button
    PsxModPadPolicy pad_policy[2];
    PsxModRumble rumble[2];
} PsxModOverrides;

PSX_C_BEGIN

extern PsxModOverrides g_psx_mod_overrides;
void psx_mod_overrides_reset(void);  // at every session start

// ---- Picture ----

void psx_mod_set_texture_filter(uint32_t filter);                       // 0 to 2
int psx_mod_set_fixed_display_aspect(uint32_t width, uint32_t height);  // 4:3 or wider, below 100
int psx_mod_set_adaptive_display_aspect(uint32_t max_width, uint32_t max_height);  // 0:0: no limit
int psx_mod_set_widescreen_hud_size(uint32_t proportional);
int psx_mod_set_bezel_artwork(const char* path);

// ---- Frames ----

int psx_mod_set_native_vblank_rate(uint32_t fps);             // 60 to 1000; 0: no limit
int psx_mod_set_frame_interpolation(uint32_t fps);            // 60 to 1000; 0: the display's rate
int psx_mod_set_frame_interpolation_blend(uint32_t blend);    // 0 crossfade, 1 by motion, 2 hold
int psx_mod_set_frame_interpolation_source(uint32_t source);  // 0 every VBlank, 1 new pictures

// ---- Discs and films ----

int psx_mod_set_load_acceleration(uint32_t multiplier, uint32_t release_frames);  // 0: no limit
int psx_mod_set_disc_speed(uint32_t divisor, uint32_t instant_budget);            // 0: instant
int psx_mod_set_auto_skip_fmv(int on);

// ---- Pads; players count from 0 ----

int psx_mod_allow_direct_shortcut(uint32_t shortcut);  // 0 to 3
int psx_mod_set_host_rumble(uint32_t player, int small_motor, uint32_t large_motor);
int psx_mod_set_controller_mode_override(uint32_t player, uint32_t mode);
int psx_mod_set_controller_presentation_policy(uint32_t player, PsxModControllerPolicy policy,
                                               uint32_t initial_mode, int configurable);

// ---- What the game forbids at its title screen ----

int psx_mod_set_rewind_blocked(int blocked);
int psx_mod_set_savestate_blocked(int blocked);

PSX_C_END
