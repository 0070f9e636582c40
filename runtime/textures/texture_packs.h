// Replaces the game's textures by pictures from a pack, and writes textures out for those who draw
// packs. VRAM writers report what they change; the OpenGL renderer asks for a picture before a
// textured draw. Results are 1 and 0; a failure leaves its reason in the buffer. Emulation thread
// only.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- Session ----

int gpu_hd_textures_configure(const char* folder, int replacements, int dump, char* error,
                              int error_size);
int gpu_hd_textures_reload(char* error, int error_size);
void gpu_hd_textures_shutdown(void);
void gpu_hd_textures_set_dump_enabled(int on);
int gpu_hd_textures_active(void);  // replaces or dumps
int gpu_hd_textures_dump_enabled(void);

// Whether the folder is a complete pack for the game; `pack` takes its absolute path.
int gpu_hd_textures_validate_install(const char* folder, const char* game_id, char* pack,
                                     int pack_size, char* message, int message_size);

// ---- What happens to VRAM ----

void gpu_hd_textures_set_vram(const uint16_t* vram);  // forgets everything that was tracked
void gpu_hd_textures_bind_vram(const uint16_t* vram);
void gpu_hd_textures_begin_upload(int x, int y, int width, int height);
void gpu_hd_textures_track_upload(int x, int y, int width, int height, const uint16_t* pixels);
void gpu_hd_textures_begin_copy(int source_x, int source_y, int x, int y, int width, int height);
void gpu_hd_textures_end_copy(void);
void gpu_hd_textures_invalidate(int x, int y, int width, int height);
void gpu_hd_textures_restage(void);  // after a state load

// What is known about textures in VRAM, for a save slot; the caller frees the block. 0: nothing is
// known, or the block does not fit the pack and VRAM of now.
int gpu_hd_textures_residency_save(uint8_t** block, size_t* size);
int gpu_hd_textures_residency_load(const uint8_t* block, size_t size);

// Texels u0, v0 to u1, v1 of a page are drawn.
void gpu_hd_textures_observe_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4],
                                  uint32_t texture_window, int semi_transparent);

// ---- Pictures for draws ----

typedef struct GpuHdTextureImage {
    const uint8_t* rgba;
    int32_t width, height;
    int32_t stride;                             // bytes
    uint64_t key[2];                            // the same for the same picture
    int32_t x, y, source_width, source_height;  // the VRAM rectangle that it stands for
    int32_t mode;
    void* owner;
} GpuHdTextureImage;

// 1 when a picture takes the texture's place; it stays valid until it is released.
int gpu_hd_textures_acquire_gl_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4],
                                    uint32_t texture_window, int semi_transparent,
                                    GpuHdTextureImage* image);
void gpu_hd_textures_release_image(GpuHdTextureImage* image);
void gpu_hd_textures_note_applied(void);
void gpu_hd_textures_note_gl_cache(int evicted);

// ---- Reports ----

typedef struct GpuHdTexturesDiag {
    const char* root;  // null: no pack
    int32_t active, replacements, dump;
    int32_t format;  // 1 hash list, 2 picture folders
    uint64_t draws, applied, gl_uploads, gl_evictions, decoded;
    const char* text;
} GpuHdTexturesDiag;

void gpu_hd_textures_get_diag(GpuHdTexturesDiag* diag);
int gpu_hd_textures_debug_uploads_at(int x, int y, char* text, int size);  // entries written

PSX_C_END
