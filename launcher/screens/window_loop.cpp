#include "launcher/screens/window_loop.h"

bool launcher_backend_ready() {
    return false;
}

int launcher_backend_run(LauncherPlatformWindow&, LauncherModel& m, const LauncherTheme&) {
    return m.outcome;
}
