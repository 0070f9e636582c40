#include "core/cpu/gte_projection.h"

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
