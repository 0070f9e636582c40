#include "input/pad_sampling.h"

#include "input/gamepad_ports.h"

// Nothing reaches the pads yet.

bool pad_ext_live(const InputContext*) {
    return false;
}
void sample_pad_into_sio() {}
void apply_input_override_to_sio(uint16_t) {}
void env_pad_hold_apply() {}
int effective_player_mode_for_sio(const PlayerInput& player, int) {
    return player.pad_mode;
}
