// Replacement textures on the graphics card. A textured triangle asks the texture packs for an
// image and gets it as a texture of the card; those used longest ago make room. Private to render/;
// the thread that draws.
#pragma once

#include "gpu/draw_command.h"
#include "render/hw_device.h"

bool hw_replacements_wanted();

// The image for the texels that a draw shows; without a texture when there is none. The copy of
// VRAM in RAM must be right there.
HwReplacement hw_find_replacement(const DrawCommand& command, TexelRange u, TexelRange v);

// A device that can show images has come or is about to go.
void hw_replacements_begin();
void hw_replacements_end();
