#include "render/gl/gl_scale_change.h"

int gl_renderer_internal_scale_live_capable() {
    return 0;
}
int gl_renderer_set_internal_scale_live(int) {
    return 0;
}
