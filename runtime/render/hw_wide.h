// Pictures wider than the console's: a surface of its own for each display buffer, with columns on
// both sides that the console does not have. What is drawn into the buffer is drawn there, too.
// Private to render/; the thread that draws.
#pragma once

#include <cstdint>

#include "gpu/pixel_rect.h"
#include "render/hw_device.h"

struct GpuBackendOps;

// Fills in what a renderer does for wide pictures. Its device must know surfaces.
void hw_add_wide_operations(GpuBackendOps& ops);

struct HwWidePicture {
    int surface = 0;  // of the device; 0: there is none for this buffer
    int width = 0;    // with both margins, in VRAM pixels
    int margin = 0;
};

int hw_wide_surface(int key);  // as it is now

// The picture of the display buffer at this column, with the console's own part as VRAM has it now.
HwWidePicture hw_wide_picture(int key);

int hw_wide_margin();  // 0: no picture is wide

// Emulation thread: whether the buffer has such a picture, unless the card had no room for it. With
// a render thread nobody can ask.
bool hw_wide_is_expected(int key);

void hw_wide_follow_draw_area();

// Copies the triangles that have to be drawn into the wide picture, and returns the number of their
// vertices: mostly those alone that are seen in a margin.
int hw_wide_pick(const HwVertex* vertices, int count, HwVertex* picked);

void hw_wide_forget();       // gives the surfaces back, before the device ends
void hw_wide_expect_none();  // emulation thread: another device, or none, has no picture yet
