// The serial port (0x1F801040 to 0x1F80105F) that pads and memory cards hang on. The memory bus
// forwards port accesses, guest time drives its delays. Emulation thread only.
#pragma once

#include <stdint.h>

void sio_init(void);  // the port at power-on, with nothing plugged in

uint32_t sio_read(uint32_t address);
void sio_write(uint32_t address, uint32_t value);

// Brings delays up to the present guest cycle; called before every read of I_STAT.
void sio_tick(uint32_t cycles);
void sio_advance(uint32_t cycles);

// Guest cycles to the next interrupt; 0xFFFFFFFF for none, and always without bit 7 in the mask.
uint32_t sio_cycles_to_irq(uint32_t irq_mask);

int sio_card_protocol_active(void);  // a memory card command is being exchanged
uint32_t sio_get_seq(void);          // changes with every step of a transfer

// The machine is now one that was saved at this time (seconds, as of files). Cards that have been
// written to since look new, so that the game reads their directory again: by the one it remembers
// it would save over files that it does not know. A frame that was on its way to such a card fails.
void sio_return_to(int64_t saved_at);

// For the card trace: the guest changed I_MASK.
void sio_card_handoff_on_imask(uint32_t old_mask, uint32_t new_mask);

// While a card transfer makes progress, a present that is due waits for it.
int sio_hold_present_for_card(void);

// For reports, with the counters of input/serial_trace.h: whether an interrupt is due and in how
// many steps, STAT, CTRL, whether a card is being read or written.
void sio_get_freeze_diag(int* irq_pending, int* countdown, uint16_t* stat, uint16_t* ctrl,
                         uint32_t* card_active);
