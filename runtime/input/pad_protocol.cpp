#include "input/pad_protocol.h"

// No pad answers yet.

void sio_set_pad_connected(int, int) {}
void sio_set_pad_state_slot(int, uint16_t) {}
void sio_set_pad_sticks(int, uint8_t, uint8_t, uint8_t, uint8_t) {}
void sio_set_pad_negcon(int, uint8_t, uint8_t, uint8_t) {}
void sio_set_pad_analog(int, int, uint8_t, uint8_t, uint8_t, uint8_t) {}
void sio_request_pad_type(int, int) {}
void sio_set_pad_config_capable(int, int) {}
void sio_set_legacy_cfg(int) {}
void sio_netplay_canonicalize_session_pads(int) {}

uint16_t sio_get_pad_buttons_slot(int) {
    return 0xFFFF;
}
int sio_get_pad_analog(int) {
    return PAD_DIGITAL;
}
void sio_get_pad_rumble(int, uint8_t* small_motor, uint8_t* large_motor) {
    *small_motor = *large_motor = 0;
}
void sio_get_pad_jogcon_motor(int, uint8_t* command, uint8_t* strength) {
    *command = *strength = 0;
}

void sio_set_multitap_analog(int) {}
int sio_get_multitap_analog() {
    return 0;
}
