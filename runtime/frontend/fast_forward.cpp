#include "frontend/fast_forward.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "frontend/menus/osd.h"
#include "settings/settings.h"
#include "settings/settings_files.h"

namespace {

constexpr int MESSAGE_MS = 900;
constexpr double AS_FAST_AS_POSSIBLE = -1;

bool locked = false;
bool told = false;  // of the present run

void show_speed(const char* remark) {
    const double factor = manual_fast_forward_multiplier();
    char text[64];
    if (factor < 0) {
        std::snprintf(text, sizeof text, "Fast forward: max%s", remark);
    } else {
        std::snprintf(text, sizeof text, "Fast forward: %.1fx%s", factor, remark);
    }
    host_osd_push(text, MESSAGE_MS);
}

}  // namespace

double manual_fast_forward_multiplier() {
    if (const char* text = std::getenv("PSX_FAST_FORWARD_SPEED"); text && *text) {
        if (!std::strcmp(text, "max") || !std::strcmp(text, "MAX") || !std::strcmp(text, "0")) {
            return AS_FAST_AS_POSSIBLE;
        }
        char* end = nullptr;
        const double factor = std::strtod(text, &end);
        if (!*end && factor >= 1 && factor <= 16) {
            return std::floor(factor * 10 + 0.5) / 10;
        }
    }
    return TessaruneV4::valid_fast_forward_speed(g_settings.hotkeys.fast_forward_speed);
}

void toggle_fast_forward_lock() {
    locked = !locked;
    if (locked) {
        show_speed(" (locked)");
    } else {
        host_osd_push("Fast forward: off", MESSAGE_MS);
    }
}

bool follow_fast_forward(bool held) {
    const bool fast = locked || (held && !g_settings.hotkeys.fast_forward_mode);
    if (fast && !told && !locked) {
        show_speed("");
    }
    told = fast;
    return fast;
}
