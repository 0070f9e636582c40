#include "textures/texture_packs.h"

#include <cstdio>

namespace {

int refuse(char* message, int size, const char* reason) {
    if (message && size > 0) {
        std::snprintf(message, size_t(size), "%s", reason);
    }
    return 0;
}

constexpr char not_available[] = "Texture packs are not available in this build.";

}  // namespace

int gpu_hd_textures_configure(const char*, int, int, char* error, int error_size) {
    return refuse(error, error_size, not_available);
}

int gpu_hd_textures_reload(char* error, int error_size) {
    return refuse(error, error_size, "No texture-pack session is active.");
}

int gpu_hd_textures_validate_install(const char*, const char*, char* pack, int pack_size,
                                     char* message, int message_size) {
    refuse(pack, pack_size, "");
    return refuse(message, message_size, not_available);
}

int gpu_hd_textures_debug_uploads_at(int, int, char* text, int size) {
    return refuse(text, size, "");
}

// There is no session.
// clang-format off

void gpu_hd_textures_shutdown() {}
void gpu_hd_textures_set_dump_enabled(int) {}
int gpu_hd_textures_active() { return 0; }
int gpu_hd_textures_dump_enabled() { return 0; }
void gpu_hd_textures_set_vram(const uint16_t*) {}
void gpu_hd_textures_bind_vram(const uint16_t*) {}
void gpu_hd_textures_begin_upload(int, int, int, int) {}
void gpu_hd_textures_track_upload(int, int, int, int, const uint16_t*) {}
void gpu_hd_textures_begin_copy(int, int, int, int, int, int) {}
void gpu_hd_textures_end_copy() {}
void gpu_hd_textures_invalidate(int, int, int, int) {}
void gpu_hd_textures_restage() {}
int gpu_hd_textures_residency_save(uint8_t**, size_t*) { return 0; }
int gpu_hd_textures_residency_load(const uint8_t*, size_t) { return 0; }
void gpu_hd_textures_observe_draw(uint32_t, int, int, const int*, uint32_t, int) {}
int gpu_hd_textures_acquire_gl_draw(uint32_t, int, int, const int*, uint32_t, int, GpuHdTextureImage*) { return 0; }
void gpu_hd_textures_release_image(GpuHdTextureImage*) {}
void gpu_hd_textures_note_applied() {}
void gpu_hd_textures_note_gl_cache(int) {}
void gpu_hd_textures_get_diag(GpuHdTexturesDiag* diag) { *diag = {}; }
