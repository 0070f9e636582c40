#include "enhance/openxr.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/time/frozen_time.h"

static_assert(sizeof(OpenXrSurface) == 64 && sizeof(OpenXrInput) == 96 &&
                  sizeof(OpenXrHands) == 240 && sizeof(RenderPose) == 176,
              "mods know these sizes");

namespace {

struct Surface {
    OpenXrSurface record = {};
    std::vector<uint8_t> pixels;  // empty: there is none
};

struct {
    Surface surfaces[2];
    OpenXrStats stats = {};
    OpenXrInput input = {};
    OpenXrHands hands = {};
} s;

void forget_hands() {
    const uint64_t generation = s.hands.generation + 1;
    s.hands = {};
    s.hands.struct_size = sizeof s.hands;
    s.hands.generation = generation;
    s.hands.age_ms = -1;
}

void rest() {
    s.surfaces[0] = s.surfaces[1] = {};
    s.input = {};
    forget_hands();
}

template <size_t Count>
bool all_within(const float (&values)[Count], float limit) {
    return std::all_of(values, values + Count,
                       [limit](float value) { return std::abs(value) <= limit; });
}

}  // namespace

// ---- For mods ----

int psx_mod_openxr_enable(int on) {
    if (g_psx_render_pass_active) {
        return 0;
    }
    rest();
    s.stats = {};
    s.stats.stage = "not_compiled";
    return on == 0;
}

void psx_mod_openxr_recenter() {
    forget_hands();
}

int psx_mod_openxr_input(OpenXrInput* input) {
    if (g_psx_render_pass_active || !input || input->struct_size != sizeof *input) {
        return 0;
    }
    const uint64_t sequence = s.input.sequence + 1;
    s.input = {};
    s.input.struct_size = sizeof s.input;
    s.input.sequence = sequence;
    forget_hands();
    *input = s.input;
    return 1;
}

int psx_mod_openxr_hands(OpenXrHands* hands) {
    if (!hands || hands->struct_size != sizeof *hands) {
        return 0;
    }
    *hands = s.hands;
    hands->struct_size = sizeof *hands;
    hands->age_ms = -1;
    return 1;
}

int psx_openxr_surface_valid(const OpenXrSurface* surface) {
    constexpr uint32_t LARGEST = 1024;
    constexpr float FARTHEST_M = 100, SMALLEST_M = 0.001f, LARGEST_M = 2, UNIT_ERROR = 0.01f;
    const auto is_length = [](float metres) { return metres >= SMALLEST_M && metres <= LARGEST_M; };
    if (!surface || surface->struct_size != sizeof *surface || surface->index > 1 ||
        !surface->pixels || surface->width < 1 || surface->width > LARGEST || surface->height < 1 ||
        surface->height > LARGEST || surface->mode > 1) {
        return 0;
    }
    float squares = 0;
    for (const float part : surface->orientation_xyzw) {
        squares += part * part;
    }
    return all_within(surface->position_m, FARTHEST_M) && std::abs(squares - 1) <= UNIT_ERROR &&
           is_length(surface->width_m) && is_length(surface->height_m);
}

int psx_mod_openxr_surface(const OpenXrSurface* surface) {
    constexpr size_t PIXEL = 4;
    if (g_psx_render_pass_active || !psx_openxr_surface_valid(surface) ||
        !psx_openxr_session_active()) {
        return 0;
    }
    Surface& kept = s.surfaces[surface->index];
    const auto* pixels = static_cast<const uint8_t*>(surface->pixels);
    kept.pixels.assign(pixels, pixels + PIXEL * surface->width * surface->height);
    kept.record = *surface;
    kept.record.pixels = kept.pixels.data();
    ++s.stats.surface_uploads;
    return 1;
}

int psx_mod_openxr_begin(uint32_t, uint32_t, double) {
    return 0;
}
int psx_mod_openxr_view() {
    return 0;
}
int psx_mod_openxr_quad(double, double, double) {
    return 0;
}
int psx_mod_openxr_native_surface(double, double, double) {
    return 0;
}
int psx_mod_openxr_end(int) {
    return 0;
}

// ---- The layer ----

OpenXrStats* psx_openxr_stats(OpenXrStats* stats) {
    if (stats) {
        *stats = s.stats;
    }
    return stats;
}

int psx_openxr_session_active() {
    return s.stats.compiled && s.stats.enabled && s.stats.initialized && s.stats.running;
}

void psx_openxr_shutdown() {
    rest();
    s.stats.enabled = 0;
}

const OpenXrSurface* psx_openxr_surface_get(uint32_t index) {
    const bool is_there =
        index < 2 && psx_openxr_session_active() && !s.surfaces[index].pixels.empty();
    return is_there ? &s.surfaces[index].record : nullptr;
}

void psx_openxr_input_snapshot(OpenXrInput* input) {
    *input = s.input;
}
