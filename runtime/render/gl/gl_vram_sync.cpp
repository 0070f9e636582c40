#include "render/gl/gl_vram_sync.h"

#include "gpu/gpu_ports.h"
#include "render/gl/gl_batch.h"
#include "render/gl/gl_vram.h"

void gl_renderer_sync_cpu() {
    gl_vram_read_back();
}

void gl_renderer_flush_cpu_uploads() {
    gl_batch_flush();
    gl_vram_flush_uploads();
}

void gl_renderer_restage_vram_after_savestate() {
    if (!gl_state.context) {
        return;
    }
    gl_batch_forget();
    gl_vram_drop_uploads();
    gl_state.film = gpu_display_is_depth24() != 0;
    gl_vram_queue_upload(0, 0, VRAM_WIDTH, VRAM_HEIGHT);
    gl_vram_flush_uploads();
    gl_state.unpacked.clear();
    gl_state.unread.clear();
}

void gl_renderer_set_cpu_auth_dual(int on) {
    gl_vram_read_back();
    gl_state.dual = on != 0;
}

int gl_renderer_cpu_auth_dual() {
    return gl_state.dual;
}
