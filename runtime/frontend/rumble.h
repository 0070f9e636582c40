// Brings the motors of the game's pads to the players' gamepads and wheels. PSX_RUMBLE_TRACE logs
// it. Emulation thread only.
#pragma once

void update_rumble();  // once a frame
