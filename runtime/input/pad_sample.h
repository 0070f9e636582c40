// One player's controller sample of one frame: what the host devices are captured into, and what is
// fed into the console's serial port. Emulation thread only.
#pragma once

#include <stdint.h>

#include "input/console_pads.h"

typedef struct PsxNetPad {
    uint16_t buttons;   // active low: 0xFFFF is nothing pressed
    uint8_t sticks[4];  // in the serial port's order; 0x80 is the centre
    uint8_t type;       // PSX_NET_PAD_...
    uint8_t valid;      // 1 when the record holds a sample
} PsxNetPad;

// Snaps stick noise around the centre and replaces unknown types, so that every peer sees the same
// bytes. Null is ignored.
void psx_netplay_normalize_pad(PsxNetPad* record);

// Feeds the record to the pad on a serial port (0 or 1); other ports and null are ignored.
void psx_pad_apply_to_sio(int port, const PsxNetPad* record);
