// Short messages and the volume bar over the picture, and the volume itself. Presenters ask for the
// images, 0xAARRGGBB, which stay valid until the next call. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

struct SDL_Renderer;

PSX_C_BEGIN

// Shows one line (63 characters count) for so long; 0 or less means two seconds.
void host_osd_push(const char* text, int milliseconds);

int host_volume_get(void);  // 0 to 100
void host_volume_set(int volume);

// ---- For presenters ----

bool host_osd_needs_present(void);  // show even an unchanged picture
bool host_osd_image(const uint32_t** pixels, int* width, int* height);  // false: no text now
bool host_osd_volume_image(const uint32_t** pixels, int* width, int* height);
void host_osd_present_done(void);
bool host_osd_draw_sdl(SDL_Renderer* renderer);

PSX_C_END
