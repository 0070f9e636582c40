// Effects over the finished picture: glow, smooth edges, and the player's own chain of shaders
// (render/pfx_chain.h). They work on the composed frame, before messages and menus lie over it.
// Emulation thread only.
#pragma once

#include <cstdint>
#include <span>

#include "gpu/pixel_rect.h"

void gl_renderer_set_bloom(float strength);  // 0 (off) to 2; PSX_BLOOM goes before
float gl_renderer_get_bloom(void);
void gl_renderer_set_post_aa(int mode);  // 0 off, 1 FXAA, 2 FXAA, finer
int gl_renderer_post_aa(void);
uint64_t gl_renderer_post_aa_passes(void);  // runs so far

// Reads a chain file; "" or null removes the chain. PSX_POST_SHADER goes before.
void gl_renderer_set_post_shader(const char* path);
int gl_renderer_post_shader_loaded(void);

// JSON members without braces; the length written, or 0 when they do not fit.
int gl_renderer_post_shader_debug(char* text, int size);

typedef struct GlBloomStatus {
    float strength, threshold;
    uint64_t passes, reused;  // runs of the chain; passes that generated pictures took over
} GlBloomStatus;

// Values out of range leave the setting as it is.
void gl_renderer_bloom_debug(GlBloomStatus* status, float strength, float threshold);

// Mods change the numbers of a chain while the game runs. Any thread.
void psx_host_set_post_uniform(const char* name, float a, float b, float c, float d);

struct GlSurface;

// Where drawing has left what effects want to know: the parts of a scene, and how far away it is.
struct GlScene {
    const GlSurface* surface;
    uint32_t depth_stencil;  // renderbuffer
    PixelRect texels;        // that are shown
    double left, right;      // between these shares of the picture's width
};

// Runs the chains over a part of the frame, which shows so many lines of a television. Later scenes
// go before earlier ones. `generated`: between two pictures of the game, with the scenes of the
// last one.
void gl_post_effects_run(const GlSurface& frame, const PixelRect& shown, int lines,
                         std::span<const GlScene> scenes, bool generated);
bool gl_post_effects_move();  // a chain changes the picture even when the game does not
void gl_post_effects_end();   // the context is about to go
