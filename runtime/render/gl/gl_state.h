// What the parts of the OpenGL renderer share. Private to render/gl. The thread that owns the
// context.
#pragma once

#include <SDL3/SDL.h>

#include "gpu/pixel_rect.h"
#include "render/gl/gl_functions.h"
#include "render/gl/gl_shaders.h"

// A texture that can be drawn into.
struct GlSurface {
    GLuint texture = 0, framebuffer = 0;
    int width = 0, height = 0;
};

struct GlPrograms {
    GLuint draw, upload, copy, pack, mask_stencil;
    GLuint surface_image;             // made when first needed
    GLuint present[SAMPLE_KINDS][2];  // with and without smooth chroma; made when first needed
};

struct GlState {
    SDL_Window* window = nullptr;
    SDL_GLContext context = nullptr;  // null: the software renderer draws everything
    GLint largest_texture = 0;

    int scale = 1;
    GlSurface picture, vram;  // the picture and the words of render/hw_device.h
    // The picture's stencil without its colours, which can then be read while it is written.
    GLuint stencil_framebuffer = 0;
    GLuint depth_stencil = 0;  // of the picture
    GlSurface scratch;         // grows with the copies that need it
    GlPrograms programs = {};
    GLuint no_vertices = 0;  // a vertex array for programs that make their own
    GLuint batch_vertices = 0, batch_buffer = 0;
};

extern GlState gl_state;

// The picture's stencil: the mask bits, which are only kept up to date when drawing must spare
// marked pixels, and what effects take for part of the scene (HwState::marks_scene).
constexpr GLuint GL_MASK_STENCIL_BIT = 1, GL_SCENE_STENCIL_BIT = 2;

// Nearest filtering, no repetition.
GLuint gl_make_texture(GLenum internal_format, int width, int height, GLenum format, GLenum type,
                       const void* pixels = nullptr);

// 0 after a message when the driver refuses it. `depth_stencil` may be 0.
GLuint gl_make_framebuffer(GLuint texture, GLuint depth_stencil);

// Makes the surface at least so large; its contents are lost when it grows. False: refused.
bool gl_grow_surface(GlSurface& surface, int width, int height);
void gl_delete_surface(GlSurface& surface);

inline void gl_switch(GLenum capability, bool on) {
    on ? gl.Enable(capability) : gl.Disable(capability);
}

// Draws go to the whole surface, with everything else off.
void gl_draw_into(const GlSurface& surface);

// Restricts draws to these pixels of the surface.
void gl_clip(const PixelRect& area);

// The same for VRAM pixels in the picture.
inline PixelRect gl_in_picture(const PixelRect& area) {
    const int s = gl_state.scale;
    return {area.x0 * s, area.y0 * s, (area.x1 + 1) * s - 1, (area.y1 + 1) * s - 1};
}

// Runs a program over all pixels that are not clipped.
void gl_draw_whole(GLuint program);

// Takes the mask bits of a surface's pixels over into its stencil, which has a framebuffer without
// the colours.
void gl_refresh_mask(const GlSurface& surface, GLuint stencil_framebuffer, const PixelRect& area);

inline void gl_use_texture(int unit, GLuint texture) {
    gl.ActiveTexture(GLenum(GL_TEXTURE0 + unit));
    gl.BindTexture(GL_TEXTURE_2D, texture);
}
