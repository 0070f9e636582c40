#include "render/gl/gl_film.h"

#include "gpu/gpu_ports.h"
#include "gpu/scanout.h"
#include "render/gl/gl_present.h"
#include "render/gl/gl_vram.h"

void gl_film_follow_display() {
    const bool film = gpu_display_is_depth24() != 0;
    if (film == gl_state.film || !gl_state.context) {
        return;
    }
    if (film) {
        gl_vram_read_back();
    } else {
        gpu_depth24_upload_span_reset();
        gl_renderer_invalidate_present();
    }
    gl_state.film = film;
}
