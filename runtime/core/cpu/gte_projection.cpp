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

// The same place, worked out from the sums before anything was cut, where the console could do so.
static bool project_exactly(const GteProjection* p, int32_t* x, int32_t* y, int* kind) {
    const uint32_t* control = p->cpu->gte_ctrl;
    constexpr int OFX = 24, OFY = 25;
    const PgxpSums sums = {{p->sums[0], p->sums[1], p->sums[2]},
                           p->shift,
                           p->ir1,
                           p->ir2,
                           p->depth,
                           p->distance,
                           int32_t(control[OFX]),
                           int32_t(control[OFY]),
                           {p->spread[0], p->spread[1]}};
    double exact_x, exact_y;
    *kind = pgxp_project_precise(&sums, &exact_x, &exact_y);
    *x = int32_t(exact_x);
    *y = int32_t(exact_y);
    return *kind == 2 || (*kind == 1 && pgxp_ppp_accept(*x, *y, p->point));
}

void gte_projection_end(const GteProjection* p) {
    gpu_ws_note_gte_sxy(int16_t(p->point), int16_t(p->point >> 16));
    if (g_gte_replaying) {
        return;
    }
    constexpr int64_t limit = 0x10000000;
    int32_t x = int32_t(std::clamp(p->x, -limit, limit - 1));
    int32_t y = int32_t(std::clamp(p->y, -limit, limit - 1));
    if (g_pgxp_active) {
        int kind = 0;
        int32_t exact_x, exact_y;
        if (project_exactly(p, &exact_x, &exact_y, &kind)) {
            x = exact_x;
            y = exact_y;
        }
        pgxp_gte_push_sxy(x, y, p->depth, p->point);
        if (kind == 2) {
            pgxp_gte_mark_unclamped(float(p->sums[2] >> 12));
        }
    }
    gte_record_place(p->point, x, y, p->depth);
}
