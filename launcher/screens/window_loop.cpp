#include "launcher/screens/window_loop.h"

int launcher_backend_run(LauncherPlatformWindow&, LauncherModel& m, const LauncherTheme&) {
    return m.outcome;
}
