// What the frontend offers plugins, menus and renderers: a hook for every frame, named pauses,
// drawing over the picture, and first sight of the host's input. Emulation thread, but for the two
// draw functions, which renderers call from the thread that presents.
#pragma once

#include "frontend/hooks.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Called once per guest frame, in order of registration, until the program ends.
void mod_register_frame_hook(void (*hook)(void));
void run_frame_hooks(void);

// ---- Pauses: the guest stands still while any reason is held ----

// Takes a text that stays valid. 0 when refused.
int psx_host_pause_push(const char* reason);
void psx_host_pause_pop(void);  // the newest reason
int psx_host_pause_depth(void);
const char* psx_host_pause_reason(void);  // the newest; null: none

// A probe that returns non-zero refuses the pause.
void psx_host_pause_set_refuse_probe(int (*refuse)(const char* reason));

// ---- Drawing into the current OpenGL framebuffer, of the given size, before it is shown ----

typedef void (*PsxHostDraw)(int width, int height, void* user);

// Null removes it. The setters wait for a running draw, unless called from inside it.
void psx_host_overlay_set_draw_cb(PsxHostDraw draw, void* user);
void psx_host_set_hud_draw_cb(PsxHostDraw draw, void* user);

void psx_host_hud_draw(int width, int height);      // first
void psx_host_overlay_draw(int width, int height);  // on top: the in-game menu
int psx_host_overlay_has_draw(void);

// ---- Input ----

// Sees every SDL event first; non-zero keeps it from the host. Null removes it.
void psx_host_set_input_sink(int (*sink)(const void* sdl_event, void* user), void* user);
int psx_host_input_sink_dispatch(const void* sdl_event);  // 1 when the sink took it

// While set, the game sees released pads.
void psx_host_set_ui_capture(int on);

PSX_C_END
