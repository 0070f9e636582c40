// Where the card has no room for all of VRAM as finely as the player wants it: its picture stays as
// coarse as VRAM, and windows show the columns that are displayed. They are parts of the picture,
// only finer: whatever changes it changes them. Elsewhere there are none, and everything here is
// quiet. Private to render/gl; the thread that owns the context.
#pragma once

#include <vector>

#include "render/gl/gl_state.h"
#include "render/hw_device.h"

struct GlWindow {
    PixelRect columns;  // of VRAM, in all of its rows
    GlCanvas canvas;
};

constexpr int GL_MOST_WINDOWS = 4;

inline bool gl_uses_windows() {
    return gl_state.picture_scale != gl_state.scale;
}
const std::vector<GlWindow>& gl_windows();
void gl_windows_end();

// Calls visit(window, part) for each window over the area, with the part of VRAM in both.
template <typename Visit>
void gl_for_each_window(const PixelRect& area, Visit&& visit) {
    for (const GlWindow& window : gl_windows()) {
        if (const PixelRect part = area.within(window.columns); !part.empty()) {
            visit(window, part);
        }
    }
}

// VRAM's pixels in the window.
inline PixelRect gl_in_window(const GlWindow& window, const PixelRect& area) {
    return gl_in_surface(area.moved(-window.columns.x0, 0));
}

// Where a part of VRAM can be seen as finely as possible.
struct GlPlace {
    const GlSurface* surface;
    GLuint depth_stencil;
    PixelRect texels;
};
GlPlace gl_find_finest(const PixelRect& area);

// The windows' side of copying inside of VRAM, before the picture is changed. Both rectangles may
// run over VRAM's edges.
void gl_copy_in_windows(int src_x, int src_y, int dst_x, int dst_y, int w, int h, HwMaskBits mask);

// For reports.
uint64_t gl_windows_made();  // since the start
uint64_t gl_window_bytes(const PixelRect& columns);
