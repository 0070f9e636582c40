// What the rest of the program says to the OpenGL renderer: its options, and its threads. Options
// can be set before there is a context and changed while the game runs; values out of range fall
// back as noted. Emulation thread only.
#pragma once

#include <stddef.h>

#include <cstdint>

// While on, the software renderer decides what VRAM holds and OpenGL only shows a finer picture.
void gl_renderer_set_cpu_auth_dual(int on);
int gl_renderer_cpu_auth_dual(void);

// ---- Drawing ----

int gl_renderer_accurate_blending(void);
int gl_renderer_dithering(void);
int gl_renderer_texture_lod(void);
int gl_renderer_anisotropy(void);

int gl_renderer_get_pgxp_depth(void);

void gl_renderer_set_texture_lod(int on, int anisotropy);  // 1 to 16

// ---- The shown picture ----

void gl_renderer_set_display_aspect(int width, int height);  // 4:3 when one is not positive
void gl_renderer_set_scanlines(int on, float strength);      // 0 to 1
void gl_renderer_set_screen_colors(const uint32_t* colors);  // gpu_screen_colors(); null: plain
void gl_renderer_set_post_gamma(float gamma);                // 0.5 to 3; 1 leaves it as it is
float gl_renderer_get_post_gamma(void);
void gl_renderer_set_fmv_filter(int filter);  // 0 nearest, 1 bilinear, 2 sharp, 3 bicubic
void gl_renderer_set_fmv_chroma_smoothing(int on);

// Makes the aspect narrower where the card has no room for a native-wide picture of it, on a
// display of so many columns. False: it fits.
bool gl_renderer_fit_wide_aspect(int columns, int* aspect_width, int* aspect_height);

// ---- How the finished picture is shown; presenters read this ----

enum GlFilmFilter { FILM_NEAREST, FILM_BILINEAR, FILM_SHARP, FILM_BICUBIC };

struct GlPictureOptions {
    int aspect_width = 4, aspect_height = 3;
    const uint32_t* screen_colors = nullptr;
    bool scanlines = false;
    float scanline_strength = 0.5f;
    float gamma = 1;
    GlFilmFilter film_filter = FILM_NEAREST;
    bool film_chroma_smoothing = false;

    bool operator==(const GlPictureOptions&) const = default;
};

extern GlPictureOptions gl_picture_options;

// ---- Threads ----
//
// A second thread that carries out the OpenGL renderer's drawing and, if wanted, a third one that
// shows the pictures. Emulation thread only.

void gl_renderer_set_present_thread(int on, int slots);  // before the start; 2 to 4 slots
int gl_renderer_present_thread_active(void);             // any thread

// How long it took from one picture to the next, as members without braces; their length. Any
// thread.
int gl_renderer_swap_timing_json(char* text, size_t size);

int gl_renderer_render_thread_start(int frames_in_flight);  // 0: not possible now
void gl_renderer_render_thread_stop(void);
void gl_renderer_render_thread_frame_boundary(void);  // a guest frame has ended
int gl_renderer_render_thread_active(void);           // it runs, and nothing keeps it from drawing

// Takes context and VRAM back from the thread, for direct use. `reason` is a literal.
void gl_renderer_render_thread_sync(const char* reason);
