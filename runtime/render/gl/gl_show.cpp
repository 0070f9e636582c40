#include "render/gl/gl_show.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "debug/hooks.h"
#include "frontend/host_services.h"
#include "frontend/menus/osd.h"
#include "render/gl/gl_quad.h"
#include "render/gl/gl_scale_change.h"
#include "render/gl/gl_screenshots.h"
#include "render/gl/gl_swap.h"

namespace {

// Each overlay keeps its texture, as their sizes differ.
GlSurface overlay_textures[OSD_MOST_OVERLAYS];

void upload_overlay(GlSurface& texture, const OsdOverlay& image) {
    if (texture.width == image.width && texture.height == image.height) {
        gl_use_texture(0, texture.texture);
        gl.TexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, image.width, image.height, GL_BGRA,
                         GL_UNSIGNED_BYTE, image.pixels);
        return;
    }
    gl_delete_surface(texture);
    texture = {gl_make_texture(GL_RGBA8, image.width, image.height, GL_BGRA, GL_UNSIGNED_BYTE,
                               image.pixels),
               0, image.width, image.height};
}

// A pixel's middle may lie exactly between two texels; all such pixels must take the same one, or
// lines change their thickness on their way.
constexpr float OFF_THE_EDGE = 1.0f / 64;

void draw_overlays(const GlSurface& window, const PixelRect& picture, const OsdOverlay* images,
                   int count) {
    gl_draw_into(window);
    gl.Enable(GL_BLEND);
    gl.BlendEquationSeparate(GL_FUNC_ADD, GL_FUNC_ADD);
    gl.BlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ZERO, GL_ONE);
    for (int i = 0; i < count; ++i) {
        const OsdOverlay& image = images[i];
        upload_overlay(overlay_textures[i], image);
        // Images count from the top, the window from its lower edge.
        const int left = picture.x0 + int(std::lround(image.x));
        const int top = picture.y1 - int(std::lround(image.y));
        gl_draw_quad({.picture = overlay_textures[i],
                      .target = {left, top + 1 - int(std::lround(image.shown_height)),
                                 left + int(std::lround(image.shown_width)) - 1, top},
                      .x = OFF_THE_EDGE,
                      .y = OFF_THE_EDGE,
                      .smooth = !image.is_sharp(),
                      .overlay = true});
    }
    gl.Disable(GL_BLEND);
}

}  // namespace

GlMessages gl_take_messages(const PixelRect& picture) {
    GlMessages messages;
    messages.count = host_osd_overlays(picture.width(), picture.height(), messages.images);
    for (int i = 0; i < messages.count; ++i) {
        OsdOverlay& image = messages.images[i];
        messages.pixels[i].assign(image.pixels, image.pixels + image.width * image.height);
        image.pixels = messages.pixels[i].data();
    }
    return messages;
}

void gl_show(const GlSurface& frame, const PixelRect& picture, const GlMessages* messages,
             bool generated) {
    const GlSurface window = gl_window(frame.width, frame.height);
    gl_draw_into(window);
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, frame.framebuffer);
    gl.BlitFramebuffer(0, 0, frame.width, frame.height, 0, 0, frame.width, frame.height,
                       GL_COLOR_BUFFER_BIT, GL_NEAREST);
    if (messages) {
        draw_overlays(window, picture, messages->images, messages->count);
    } else {
        OsdOverlay images[OSD_MOST_OVERLAYS];
        const int count = host_osd_overlays(picture.width(), picture.height(), images);
        draw_overlays(window, picture, images, count);
    }
    psx_host_hud_draw(frame.width, frame.height);
    psx_host_overlay_draw(frame.width, frame.height);

    gl_take_screenshots(window, generated);
    latency_ring_mark(LATENCY_SWAP_BEGIN);
    const uint64_t start = SDL_GetPerformanceCounter();
    gl_swap();
    gl_note_swap(SDL_GetPerformanceCounter() - start);
    latency_ring_mark(LATENCY_SWAP_END);
}

void gl_show_end() {
    std::fill(std::begin(overlay_textures), std::end(overlay_textures), GlSurface{});
}
