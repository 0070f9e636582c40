// What the debug server and tests can ask the OpenGL renderer. Emulation thread only.
#pragma once

#include <cstdint>

#include "render/hw_batch.h"
#include "render/hw_vram.h"

// How fine VRAM's picture is, and why it is no finer.
struct GlScaleInfo {
    int32_t requested, live, largest;
    int32_t largest_texture;  // pixels in each direction
    int32_t clamp_reason;     // 1 the card's textures, 2 the memory budget, 4 the renderer's limit
    int32_t allocation_retries;  // scales that the card had no room for
    int32_t budget_mib;
    int32_t surface_width, surface_height;  // of the picture
    int32_t drawable_width, drawable_height;
    // Parts of VRAM that are finer than the rest (gl_windows.h): the first of them, how many there
    // are, and how often one was made.
    int32_t window_scale, windowed, window_x, window_width;
    int32_t window_surface_width, window_surface_height;
    int32_t window_grows, window_tiles, window_mib;
    int32_t allocation_scale;
};

// What waits between RAM, the card's words and its picture; zeros for nothing.
struct GlWaitingRects {
    int32_t count;
    PixelRect box;
};

int gl_renderer_scale_info(GlScaleInfo* info);  // 0 without OpenGL

// `gpu_ahead`: the card has drawn what RAM does not hold yet. Null pointers are skipped.
void gl_renderer_diag(int* gpu_ahead, GlWaitingRects* uploads, GlWaitingRects* pack);

// The last things that happened to VRAM on the card.
uint64_t gl_renderer_coh_total(void);
int gl_renderer_coh_get(uint64_t index, HwRecord* record);  // 0: overwritten

// The places in the code that had batches of triangles drawn. Returns how many.
int gl_renderer_batch_sites(int textured, HwBatchSite* sites, int most);

uint64_t gl_renderer_fmv_chroma_frames(void);  // shown with smooth colours

// Pixels of VRAM as the graphics card has them, row by row. 0 without OpenGL, and for a rectangle
// that is empty or leaves VRAM.
int gl_renderer_fbo_peek(int x, int y, int width, int height, uint16_t* pixels);

// Compares the card's VRAM with the copy in RAM. Of the differing pixels every 977th is kept, 8 at
// most: its place, and the two pixels, the card's first. Returns their number + 1; 0 without
// OpenGL.
int gl_renderer_vram_diff(int* count, PixelRect* box, int32_t places[8][2], uint16_t values[8][2]);

// ---- The last pictures that OpenGL composed. Nothing is kept while no server runs ----

struct GlSurface;

enum GlPresentKind : uint8_t {
    GL_PRESENTED_VRAM,
    GL_PRESENTED_WIDE,
    GL_PRESENTED_IMAGE,  // that the CPU made
    GL_PRESENTED_BLANK,
    GL_PRESENTED_BETWEEN,  // made from two others
    GL_PRESENTED_EYES
};

struct GlPresentRecord {
    uint32_t frame;
    uint64_t milliseconds;  // since the program's start
    GlPresentKind kind;
    PixelRect source;  // in pixels of VRAM or of the image
    PixelRect target;  // in the window

    // With PSX_GL_PRESENT_PROBE=1: OpenGL's error, and the colours in the middle.
    uint32_t error;
    uint8_t shown[3], stored[3];
    bool has_stored;  // only VRAM's picture is looked at
};

// The thread that draws.
void gl_note_present(GlPresentKind kind, const GlSurface& frame, const PixelRect& source,
                     const PixelRect& target);

uint64_t gl_renderer_pres_total();
int gl_renderer_pres_get(uint64_t index, GlPresentRecord* record);  // 0: overwritten
