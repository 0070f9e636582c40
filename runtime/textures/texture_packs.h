// Replaces the game's textures by pictures from a pack, and writes textures out for those who draw
// packs. VRAM writers report what they change; the OpenGL renderer asks for a picture before a
// textured draw. Results are 1 and 0; a failure leaves its reason in the buffer.
//
// The emulation thread. What happens to VRAM and what is drawn may come from the render thread
// instead; everything else takes the graphics card back from it first.
#pragma once

#include <stddef.h>
#include <stdint.h>

// ---- Session ----

int gpu_hd_textures_configure(const char* folder, int replacements, int dump, char* error,
                              int error_size);
int gpu_hd_textures_count(const char* folder);  // pictures for textures in it; 0 also for no pack
int gpu_hd_textures_reload(char* error, int error_size);
void gpu_hd_textures_shutdown(void);
void gpu_hd_textures_set_dump_enabled(int on);
void gpu_hd_textures_suppress_dumps(int on);  // while drawing is replayed
int gpu_hd_textures_active(void);             // replaces or dumps
void gpu_hd_textures_tell_failures(void);     // to the player; once a frame
int gpu_hd_textures_replacements_enabled(void);
int gpu_hd_textures_dump_enabled(void);

// The renderer that shows replacements keeps them on the graphics card. It says here how to reach
// it; null while there is none.
typedef struct GpuHdTextureCard {
    void (*set_mode)(int on);  // replacements or dumps are wanted
    void (*clear_cache)(void);
    // 1, with its size, when exactly this image is on the card.
    int (*cached)(uint64_t key, uint64_t generation, int* width, int* height);
    void (*take_gpu_back)(const char* why);         // from the render thread
    void (*read_vram)(int x, int y, int w, int h);  // the copy in RAM is right here after this
} GpuHdTextureCard;

void gpu_hd_textures_set_card(const GpuHdTextureCard* card);

// The folder with the pictures: this one, or the game's only pack below it. How many there are; 0
// leaves `pack` as the folder, perhaps with a message.
int gpu_hd_textures_find(const char* folder, const char* game_id, char* pack, int pack_size,
                         char* message, int message_size);

// Whether the folder is a complete pack for the game; `pack` takes its absolute path.
int gpu_hd_textures_validate_install(const char* folder, const char* game_id, char* pack,
                                     int pack_size, char* message, int message_size);

// ---- What happens to VRAM ----

void gpu_hd_textures_reset_tracking(void);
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

typedef enum GpuHdTextureKind {
    HD_IMAGE_HASHED = 1,
    HD_IMAGE_NAMED = 2,
    HD_IMAGE_NAMED_BLENDED = 3,  // drawn for draws that blend
    HD_IMAGE_COMPOSED = 4,
    HD_IMAGE_HASHED_ANY_PALETTE = 5
} GpuHdTextureKind;

typedef struct GpuHdTextureImage {
    const uint8_t* pixels;  // RGBA; null when the card has the image already
    uint32_t width, height;
    uint32_t stride;                     // bytes
    uint64_t key;                        // the same for the same image within a generation
    uint64_t generation;                 // advances when other packs are in use
    int32_t origin_u, origin_v;          // texel of the page at the image's corner
    uint32_t texel_width, texel_height;  // texels that the image stands for
    uint32_t kind;                       // GpuHdTextureKind
    void* lease;                         // keeps the pixels
} GpuHdTextureImage;

// 1 when a picture takes the texture's place; it stays valid until it is released.
int gpu_hd_textures_acquire_gl_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4],
                                    uint32_t texture_window, int semi_transparent,
                                    GpuHdTextureImage* image);
// The same, but always with pixels.
int gpu_hd_textures_acquire_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4],
                                 uint32_t texture_window, int semi_transparent,
                                 GpuHdTextureImage* image);
void gpu_hd_textures_release_image(GpuHdTextureImage* image);
void gpu_hd_textures_note_applied(void);
void gpu_hd_textures_note_gl_cache(int evicted);

// ---- Reports ----

typedef struct GpuHdTexturesDiag {
    const char* root;  // empty: no pack
    int32_t active, replacements, dump;
    int32_t format;  // 1 hash list, 2 named files
    uint64_t draw_queries, matched_draws, ready_draws, applied_draws;
    uint64_t dumped_textures, replacement_count;
    const char* diagnostic;
    uint64_t pending_dump_sources;
    uint64_t composition_hits, composition_builds, composition_pixels;
    uint64_t gl_uploads, gl_evictions;
    uint64_t decoded_images, decode_evictions, decoded_bytes;
} GpuHdTexturesDiag;

void gpu_hd_textures_get_diag(GpuHdTexturesDiag* diag);
int gpu_hd_textures_debug_uploads_at(int x, int y, char* text, int size);  // entries written
