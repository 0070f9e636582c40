#include "input/serial_port.h"

uint32_t sio_read(uint32_t) {
    return 0;
}

void sio_write(uint32_t, uint32_t) {}

void sio_tick(uint32_t) {}

void sio_advance(uint32_t) {}

uint32_t sio_cycles_to_irq(uint32_t) {
    return 0xFFFFFFFF;
}

int sio_card_protocol_active() {
    return 0;
}

uint32_t sio_get_seq() {
    return 0;
}

void sio_card_handoff_on_imask(uint32_t, uint32_t) {}
