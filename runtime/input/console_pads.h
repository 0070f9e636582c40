// The words that a console pad speaks: its buttons, and its kinds as each place numbers them.
#pragma once

#include <stdint.h>

// As the game gets them, active low: 0xFFFF is nothing pressed.
enum {
    BUTTON_SELECT = 0x0001,
    BUTTON_L3 = 0x0002,
    BUTTON_R3 = 0x0004,
    BUTTON_START = 0x0008,
    BUTTON_UP = 0x0010,
    BUTTON_RIGHT = 0x0020,
    BUTTON_DOWN = 0x0040,
    BUTTON_LEFT = 0x0080,
    BUTTON_L2 = 0x0100,
    BUTTON_R2 = 0x0200,
    BUTTON_L1 = 0x0400,
    BUTTON_R1 = 0x0800,
    BUTTON_TRIANGLE = 0x1000,
    BUTTON_CIRCLE = 0x2000,
    BUTTON_CROSS = 0x4000,
    BUTTON_SQUARE = 0x8000,
    BUTTONS_DPAD = BUTTON_UP | BUTTON_RIGHT | BUTTON_DOWN | BUTTON_LEFT
};

// Sticks of the host's gamepads: pushed all the way, and what counts as rest unless the player
// says otherwise.
enum { STICK_FULL = 32767, STICK_USUAL_DEADZONE = 3277 };

// On the serial port, in states and for mods.
enum { PAD_DIGITAL = 0, PAD_ANALOG, PAD_JOGCON, PAD_NEGCON };

// In samples that replays keep and peers exchange.
enum { PSX_NET_PAD_DIGITAL = 0, PSX_NET_PAD_ANALOG, PSX_NET_PAD_ANALOG_CONFIG, PSX_NET_PAD_NEGCON };

// One player's controller sample of one frame: what the host devices are captured into, and what is
// fed into the console's serial port.
typedef struct PsxNetPad {
    uint16_t buttons;   // active low: 0xFFFF is nothing pressed
    uint8_t sticks[4];  // in the serial port's order; 0x80 is the centre
    uint8_t type;       // PSX_NET_PAD_...
    uint8_t valid;      // 1 when the record holds a sample
} PsxNetPad;

// In settings: what the player wants the game to find.
enum PadMode { PAD_MODE_ANALOG = 1, PAD_MODE_DIGITAL = 2 };
