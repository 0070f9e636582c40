// A renderer is one record: how it is called, what it needs of the window, how it begins to draw
// there, what the GPU calls (gpu/renderer_table.h) and who shows its pictures (gpu/presenter.h).
// The rest of the program asks the record of the one that draws, gr_renderer(), and knows no other.
// A new one has a folder of its own under render/ and its place in the list below. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include <iterator>

struct GpuBackendOps;
struct Presenter;
struct SDL_Window;

// What is marked "optional" may be null: the renderer cannot do that.
struct Renderer {
    const char* name;   // in settings, on the command line and in messages
    const char* label;  // in menus
    int largest_scale;  // how many times finer than the console it draws at most
    bool has_effects;   // antialiasing_mode, bloom and post_shader of the settings
    const GpuBackendOps* operations;
    const Presenter* presenter;

    // SDL_WINDOW_...; a high pixel density counts for pictures that are fine enough for it.
    uint64_t window_flags;
    void (*prepare_window)();  // optional: before the window is made

    // Takes over the settings that it obeys (settings/settings.h, mods/mod_changes.h): before it
    // opens, and whenever they have changed.
    void (*follow_settings)();

    // Begins to draw into the window. False after a line that says why; nothing is left of it then.
    bool (*open)(SDL_Window* window);

    // Optional, for matches: while on, the software renderer decides what VRAM holds, and this one
    // only shows a finer picture.
    void (*draw_beside_software)(bool on);

    // Optional: how fine it draws, while the game runs. The scale that came of it, 0 when it cannot
    // change now.
    int (*change_scale)(int scale);
    int (*scale_may_change)();

    // Optional: makes the aspect narrower where there is no room for a native-wide picture of it,
    // on a display of so many columns. False: it fits.
    bool (*fit_wide_aspect)(int columns, int* aspect_width, int* aspect_height);
};

// ---- The list ----

extern const Renderer SOFTWARE_RENDERER, OPENGL_RENDERER, VULKAN_RENDERER;

// Settings and records number them so.
inline constexpr const Renderer* RENDERERS[] = {&SOFTWARE_RENDERER, &OPENGL_RENDERER,
                                                &VULKAN_RENDERER};
enum { RENDERER_SOFTWARE, RENDERER_OPENGL, RENDERER_VULKAN, RENDERER_COUNT };
static_assert(std::size(RENDERERS) == RENDERER_COUNT);
