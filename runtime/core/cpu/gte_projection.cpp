#include "core/cpu/gte_projection.h"

#include <algorithm>

#include "core/cpu/gte_precision.h"
#include "core/cpu/gte_watch.h"
#include "core/cpu/pgxp.h"
#include "enhance/widescreen.h"

void gte_set_fov_scale(int, int) {}
void gte_set_display_aspect(int, int) {}
void gte_ws_set_far_threshold(int) {}
int gte_ws_get_far_threshold(void) {
    return 900;
}
void gte_ws_set_dome_expand(int, int, int) {}
void gte_ws_configure_dome_sites(const uint32_t*, int) {}
void gte_postfx_projection_enable(int) {}
int gte_postfx_projection_read(GteScreenProjection*) {
    return 0;
}

void gte_projection_begin(GteProjection*) {}
void gte_projection_turn(GteProjection*) {}
void gte_projection_place(GteProjection*) {}

void gte_projection_end(const GteProjection* p) {
    gpu_ws_note_gte_sxy(int16_t(p->point), int16_t(p->point >> 16));
    if (!g_gte_replaying) {
        constexpr int64_t limit = 0x10000000;
        pgxp_gte_push_sxy(int32_t(std::clamp(p->x, -limit, limit - 1)),
                          int32_t(std::clamp(p->y, -limit, limit - 1)), p->depth, p->point);
    }
}
