#include "input/gamepad_ports.h"

// No device is opened yet.

PlayerInput g_players[2];

void refresh_player_devices() {}
void close_player(PlayerInput&) {}
