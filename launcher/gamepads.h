// The gamepads that are plugged in while the launcher is open. It keeps up to eight of them open,
// so that screens can bind their buttons. Main thread.
#pragma once

#include <cstdint>
#include <span>

#include "launcher/launcher_binds.h"

constexpr int LAUNCHER_MAX_PADS = 8;

// Once a frame. The answer holds until the next call.
std::span<const LauncherPadInfo> launcher_input_poll(bool read_gyro);

// Bit n: SDL's button n is held. 0 for a gamepad that is not open.
uint32_t launcher_input_gamepad_button_mask(uint32_t instance_id);

// No button held, no stick or trigger moved. Also true for a gamepad that is not open.
bool launcher_input_gamepad_at_rest(uint32_t instance_id);

void launcher_input_shutdown();
