// What the parts of the OpenGL renderer share. Private to render/gl. The thread that owns the
// context.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <vector>

#include "gpu/pixel_rect.h"
#include "render/gl/gl_functions.h"

// ---- Programs ----

// How texels become colours: the back end's texture filters.
enum GlTextureFilter { FILTER_NEAREST, FILTER_BILINEAR, FILTER_STABLE, FILTER_EDGES };

// Images that are shown in a texture's place: pictures, or entries of the palette in VRAM.
enum GlImages { NO_IMAGES, IMAGES_OF_COLORS, IMAGES_OF_ENTRIES, IMAGE_KINDS };

// A program of its own for each filter, for sampling by level of detail and for images, so that no
// pixel pays for what is off. Images are smooth already. 0 after a message when the driver refuses
// it.
GLuint gl_make_draw_program(GlTextureFilter filter, bool level_of_detail, GlImages images);

GLuint gl_make_upload_program();        // VRAM's pixels into the picture
GLuint gl_make_copy_program();          // a part of the picture to another place
GLuint gl_make_pack_program();          // the picture back into VRAM's pixels
GLuint gl_make_mask_stencil_program();  // marks where the mask bit is set

// How a picture is scaled into the window.
enum GlSampling { SAMPLE_PLAIN, SAMPLE_SHARP, SAMPLE_BICUBIC, SAMPLE_MEAN, SAMPLE_KINDS };

// Again one for each way. `smooth_chroma` is for films.
GLuint gl_make_present_program(GlSampling sampling, bool smooth_chroma);

// Any other program, from sources without their first line. `options` are #define lines.
GLuint gl_link_program(const char* vertex_source, const char* fragment_source,
                       const char* options = "");
extern const char* const GL_WHOLE_VERTEX;  // one triangle that covers the viewport

// A program's uniform; drivers ignore the -1 of one that it lacks.
inline GLint gl_uniform(GLuint program, const char* name) {
    return gl.GetUniformLocation(program, name);
}

// ---- Surfaces ----

// A texture that can be drawn into.
struct GlSurface {
    GLuint texture = 0, framebuffer = 0;
    int width = 0, height = 0;
};

// One with all that drawing the guest's triangles needs.
struct GlCanvas {
    GlSurface color;
    GLuint depth_stencil = 0;
    GLuint stencil_framebuffer = 0;  // without the colours, which can then be read meanwhile
};

struct GlPrograms {
    GLuint upload, copy, pack, mask_stencil;
    GLuint surface_image;             // made when first needed
    GLuint present[SAMPLE_KINDS][2];  // with and without smooth chroma; made when first needed
};

struct GlState {
    SDL_Window* window = nullptr;
    SDL_GLContext context = nullptr;  // null: the software renderer draws everything
    GLint largest_texture = 0;

    int scale = 1;          // how fine the game is seen: of all surfaces beside the picture
    int picture_scale = 1;  // the same, unless only parts of VRAM are so fine (gl_windows.h)
    GlCanvas picture;       // the picture and the words of render/hw_device.h
    GlSurface vram;
    GlSurface scratch;  // grows with the copies that need it
    GlPrograms programs = {};
    GLuint screen = 0;  // gpu_screen_colors(), as `screen_colors` was when it was made
    const uint32_t* screen_colors = nullptr;
    GLuint no_vertices = 0;  // a vertex array for programs that make their own
    GLuint batch_vertices = 0, batch_buffer = 0;
    GLuint upload_buffer = 0;
};

extern GlState gl_state;

// The picture's stencil: the mask bits, which are only kept up to date when drawing must spare
// marked pixels, and what effects take for part of the scene (HwState::marks_scene).
constexpr GLuint GL_MASK_STENCIL_BIT = 1, GL_SCENE_STENCIL_BIT = 2;

// How a texture keeps its pixels, and how they come.
struct GlFormat {
    GLenum internal, format, type;
};
constexpr GlFormat GL_COLORS = {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE};
constexpr GlFormat GL_COLORS_OF_CPU = {GL_RGBA8, GL_BGRA, GL_UNSIGNED_BYTE};
constexpr GlFormat GL_WORDS = {GL_R16UI, GL_RED_INTEGER, GL_UNSIGNED_SHORT};

// Nearest filtering, no repetition.
GLuint gl_make_texture(const GlFormat& format, int width, int height, const void* pixels = nullptr);
void gl_set_filter(GLint filter);  // of the texture in use

// These get no framebuffer, after a message, when the driver refuses it. `depth_stencil` may be 0.
GLuint gl_make_framebuffer(GLuint texture, GLuint depth_stencil = 0);
GlSurface gl_make_surface(const GlFormat& format, int width, int height, GLuint depth_stencil = 0);
GLuint gl_make_depth_stencil(int width, int height);

// Makes the surface at least so large, or exactly; its contents are lost then. False: refused.
bool gl_grow_surface(GlSurface& surface, int width, int height);
bool gl_fit_surface(GlSurface& surface, int width, int height);
void gl_delete_surface(GlSurface& surface);

// A texture alone, with pixels from memory.
void gl_load_image(GlSurface& image, const GlFormat& format, int width, int height,
                   const void* pixels);

bool gl_make_canvas(GlCanvas& canvas, int width, int height);  // false: the card has no room
void gl_delete_canvas(GlCanvas& canvas);

inline void gl_switch(GLenum capability, bool on) {
    on ? gl.Enable(capability) : gl.Disable(capability);
}

// Draws go to the whole surface, with everything else off.
void gl_draw_into(const GlSurface& surface);

// Restricts draws to these pixels of the surface.
void gl_clip(const PixelRect& area);

constexpr PixelRect gl_scaled(const PixelRect& area, int scale) {
    return {area.x0 * scale, area.y0 * scale, (area.x1 + 1) * scale - 1, (area.y1 + 1) * scale - 1};
}
// Where VRAM's pixels are in the picture, and on the surfaces beside it.
inline PixelRect gl_in_picture(const PixelRect& area) {
    return gl_scaled(area, gl_state.picture_scale);
}
inline PixelRect gl_in_surface(const PixelRect& area) {
    return gl_scaled(area, gl_state.scale);
}

constexpr PixelRect gl_whole(const GlSurface& surface) {
    return {0, 0, surface.width - 1, surface.height - 1};
}

// Copies between surfaces. Where the sizes differ, pixels are repeated, left out or mixed.
std::vector<uint8_t> gl_read_rgb(const GlSurface& from);  // all of it, its first row first

void gl_blit(const GlSurface& from, const PixelRect& source, const GlSurface& to,
             const PixelRect& target, GLenum filter = GL_NEAREST,
             GLbitfield what = GL_COLOR_BUFFER_BIT);

// Runs a program over all pixels that are not clipped.
void gl_draw_whole(GLuint program);

// Takes the mask bits of the pixels there over into the stencil.
void gl_refresh_mask(const GlCanvas& canvas, const PixelRect& area);

inline void gl_use_texture(int unit, GLuint texture) {
    gl.ActiveTexture(GLenum(GL_TEXTURE0 + unit));
    gl.BindTexture(GL_TEXTURE_2D, texture);
}
