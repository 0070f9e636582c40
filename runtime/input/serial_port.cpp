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

void sio_init() {}
int sio_hold_present_for_card() {
    return 0;
}
void sio_get_freeze_diag(int* irq_pending, int* countdown, uint16_t* stat, uint16_t* ctrl,
                         uint32_t* card_active) {
    *irq_pending = *countdown = 0;
    *stat = *ctrl = 0;
    *card_active = 0;
}
int sio_get_mc_max_state() {
    return 0;
}
int sio_get_tx_writes() {
    return 0;
}
