// Where a wide picture shows what is no part of the world: parts of the interface keep their shape
// and go to the screen's edges, what covers the whole screen covers the wider one, too. Emulation
// thread only.
#pragma once

#include "gpu/draw_command.h"

// For a command as the guest wrote it, before the drawing offset. `words` are the command's. False:
// it was drawn in pieces.
bool gpu_place_in_wide_picture(DrawCommand& command, const uint32_t* words, int count);

// For a rectangle that was drawn: patterns that mods know to repeat go on beside the screen.
void gpu_continue_in_margins(const DrawCommand& command, const uint32_t* words, int count);
