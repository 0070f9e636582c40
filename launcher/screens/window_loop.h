// The launcher's frames, from the first one until the player has decided.
#pragma once

#include "frontend/menus/menu_themes.h"
#include "launcher/model.h"
#include "launcher/window.h"

// Returns the model's outcome; everything that it created is released. Main thread.
int launcher_backend_run(LauncherPlatformWindow& window, LauncherModel& m,
                         const LauncherTheme& theme);
