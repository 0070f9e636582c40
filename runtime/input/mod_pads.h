// Pads that a mod plays itself, and mods that change what a pad says. Mods install both while a
// session runs; players count from 0. What a mod returns is checked: a record that makes no sense
// counts as nothing pressed. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// A pad as a mod plays it.
typedef struct PSXModControllerState {
    uint32_t struct_size;                       // 28
    uint32_t buttons;                           // active low, 16 bits
    uint32_t left_x, left_y, right_x, right_y;  // 0 to 255; 128 is the centre
    uint32_t analog;                            // 0 or 1
} PSXModControllerState;

// Fills `state`, which comes at rest. 0: at rest.
typedef uint32_t (*PSXModControllerSource)(PSXModControllerState* state);

enum {
    PSX_MOD_PAD_GAMEPAD = 1,       // the player uses a gamepad
    PSX_MOD_PAD_LEFT_TRIGGER = 2,  // which has such an axis
    PSX_MOD_PAD_RIGHT_TRIGGER = 4,
    PSX_MOD_PAD_FROM_SOURCE = 8  // a mod plays this pad
};

// What a transform sees.
typedef struct PSXModPadFrame {
    uint32_t struct_size;  // 44
    uint32_t player;
    uint32_t buttons;
    uint32_t left_x, left_y, right_x, right_y;
    uint32_t type;                         // PAD_...
    uint32_t host_flags;                   // PSX_MOD_PAD_...
    uint32_t left_trigger, right_trigger;  // 0 to 255
} PSXModPadFrame;

// What it makes of that.
typedef struct PSXModPadOutput {
    uint32_t struct_size;  // 40
    uint32_t buttons;
    uint32_t type;
    uint32_t left_x, left_y, right_x, right_y;
    uint32_t negcon[3];  // buttons I and II and the left shoulder, 0 to 255
} PSXModPadOutput;

// 0 leaves the pad as it is; `output` comes filled with that.
typedef uint32_t (*PSXModPadTransform)(const PSXModPadFrame* frame, PSXModPadOutput* output);

typedef struct PSXModPadTransformDescriptor {
    uint32_t struct_size;    // 24
    uint32_t allowed_types;  // a bit for each PAD_...
    uint32_t initial_type;   // one of them
    PSXModPadTransform transform;
} PSXModPadTransformDescriptor;

PSX_C_BEGIN

// ---- For mods. 1, or 0 when refused ----

int psx_mod_set_controller_source(uint32_t player, PSXModControllerSource source);  // null: none
int psx_mod_set_controller_source_connected(uint32_t player, uint32_t connected);
int psx_mod_set_pad_transform(uint32_t player, const PSXModPadTransformDescriptor* descriptor);

// The sticks of the player's own device, at rest when there is none.
int psx_mod_read_local_pad_sticks(uint32_t player, uint8_t sticks[4]);

// ---- For the runtime ----

// Both at every session start: no mod has a hand on the pads.
void mod_controller_source_reset(void);
void mod_pad_transform_reset(void);

void mod_controller_source_begin_frame(void);  // each source is asked once a frame

int mod_controller_source_present(uint32_t player);
int mod_controller_source_connected(uint32_t player);

// 0 when no mod plays this pad. `released` is set in the one frame after a mod has let it go.
int mod_controller_source_sample(uint32_t player, PSXModControllerState* state, int* released);

int mod_pad_transform_initial_type(uint32_t player);  // -1: no transform

// 0 when nothing changes the pad.
int mod_pad_transform_run(const PSXModPadFrame* frame, const PSXModPadOutput* current,
                          PSXModPadOutput* output);

PSX_C_END
