// Replacement textures on the graphics card. The texture packs call here. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

PSX_C_BEGIN

void gl_renderer_set_hd_texture_mode(int on);
void gl_renderer_clear_hd_texture_cache(void);

// 1, with its size, when exactly this picture is on the card.
int gl_renderer_hd_texture_cached(uint64_t key, uint64_t generation, int* width, int* height);

PSX_C_END
