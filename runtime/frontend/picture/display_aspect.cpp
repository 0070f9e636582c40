#include "frontend/picture/display_aspect.h"

#include <SDL3/SDL.h>

#include <numeric>

#include "enhance/widescreen.h"
#include "frontend/host_output.h"
#include "frontend/mod_settings.h"
#include "frontend/picture/widescreen_projection.h"
#include "gpu/renderer_table.h"
#include "mods/mod_changes.h"
#include "settings/settings.h"

namespace {

using Aspect = TessaruneV4::AspectRatio;

Aspect aspect_of_window(int width, int height) {
    if (3 * (width - 1) <= 4 * height) {
        return {4, 3};  // with bars above and below
    }
    const Aspect& widest = g_mod_changes.widest_aspect;
    if (widest.width > 0 && widest.height > 0 && width * widest.height >= height * widest.width) {
        return widest;
    }
    const int divisor = std::gcd(width, height);
    return {width / divisor, height / divisor};
}

}  // namespace

void apply_display_aspect() {
    gr_renderer().follow_settings();
    refresh_widescreen_projection();
}

bool psx_debug_display_aspect(uint32_t width, uint32_t height, int adaptive) {
    if (adaptive) {
        return psx_mod_set_adaptive_display_aspect(width, height);
    }
    if (!psx_mod_set_fixed_display_aspect(width, height)) {
        return false;
    }
    force_widescreen_projection();
    apply_display_aspect();
    return true;
}

void fit_aspect_to_window() {
    int width = 0, height = 0;
    if (!g_mod_changes.adaptive_aspect || !g_host_output.window ||
        !SDL_GetWindowSize(g_host_output.window, &width, &height) || width <= 0 || height <= 0) {
        return;
    }
    Aspect aspect = aspect_of_window(width, height);
    const auto fit = gr_renderer().fit_wide_aspect;
    if (fit && g_session_facts.native_wide && aspect.width * 3 > aspect.height * 4) {
        fit(int(gpu_ws_display_width()), &aspect.width, &aspect.height);
    }
    if (aspect != g_settings.video.aspect_ratio) {
        g_settings_sources.mods.video.aspect_ratio = aspect;
        settings_compute();
        apply_display_aspect();
    }
}
