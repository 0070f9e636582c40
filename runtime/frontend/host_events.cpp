#include "frontend/host_events.h"

bool savestate_input_guard_active() {
    return false;
}
