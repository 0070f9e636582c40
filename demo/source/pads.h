// The two pads, as the kernel reads them at every picture.
#pragma once

#include <stdint.h>

#include "car.h"

enum {
    PAD_SELECT = 0x0001,
    PAD_START = 0x0008,
    PAD_UP = 0x0010,
    PAD_RIGHT = 0x0020,
    PAD_DOWN = 0x0040,
    PAD_LEFT = 0x0080,
    PAD_R1 = 0x0800,
    PAD_CIRCLE = 0x2000,
    PAD_CROSS = 0x4000,
    PAD_SQUARE = 0x8000
};

typedef struct Pad {
    uint16_t held;
    uint16_t pressed;  // since the pads were read last, however long ago
    int steering;      // -256 to 256, by the stick or the cross of buttons
} Pad;

extern Pad pads[2];

void start_reading_pads(void);
void read_pads(void);     // once a frame
void note_presses(void);  // for the interrupt handler, once a picture
Controls controls_of(const Pad* pad);

// What the player presses for it: the button's own name, or the key that stands for it.
const char* button_name(int button);
