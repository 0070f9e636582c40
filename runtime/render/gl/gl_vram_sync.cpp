#include "render/gl/gl_vram_sync.h"

// There is no OpenGL renderer yet, so the copy in RAM is the only one.

void gl_renderer_sync_cpu() {}
void gl_renderer_flush_cpu_uploads() {}
void gl_renderer_restage_vram_after_savestate() {}
void gl_renderer_set_cpu_auth_dual(int) {}
int gl_renderer_cpu_auth_dual() {
    return 0;
}
