// The next key or gamepad button as a binding. While the model waits for one, events come here and
// not to the screens. Window thread.
#pragma once

#include <SDL3/SDL.h>

#include "launcher/model.h"

bool capture_waits(const LauncherModel& m);
void capture_event(LauncherModel& m, const SDL_Event& event);

// Once a frame: what a gamepad holds down without sending events.
void capture_poll(LauncherModel& m);
