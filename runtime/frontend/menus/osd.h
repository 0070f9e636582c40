// Short messages and the volume bar over the picture, and the volume itself. Presenters ask for the
// images, 0xAARRGGBB, which stay valid until the next call. Emulation thread only.
#pragma once

#include <cmath>
#include <cstdint>

#include "frontend/hooks.h"

struct SDL_Renderer;

// A line that stays, and two below it. Null or "" removes a line; the second returns 0 when nothing
// changed.
void host_osd_set_status(const char* text);
int host_osd_set_diagnostics(const char* line1, const char* line2);

void host_volume_set(int volume);
int host_volume_adjust(int change);  // shows the bar too; returns the new volume
void host_osd_show_volume(int level, int milliseconds);

// ---- For presenters ----

bool host_osd_needs_present(void);   // show even an unchanged picture
uint32_t host_osd_generation(void);  // changes with whatever there is to see
bool host_osd_has_message(void);     // what was pushed last
bool host_osd_image(const uint32_t** pixels, int* width, int* height);  // false: no text now
bool host_osd_volume_image(const uint32_t** pixels, int* width, int* height);
void host_osd_present_done(void);

// Output pixels for each pixel of an image, and from the images to the edge. Halves keep the text
// sharp, which is made of blocks of 2x2; a long line takes a smaller scale than a short one.
float host_osd_scale(int image_width, int output_width, int output_height);
float host_osd_margin(int output_height);

// Draws all of it, and the panels of rewind and menus, through SDL's renderer.
void host_osd_draw_sdl(SDL_Renderer* renderer);

// An image that lies over the game's picture: its pixels, and its place in the picture.
struct OsdOverlay {
    const uint32_t* pixels;
    int width, height;
    float x, y, shown_width, shown_height;
    int block = 2;  // its finest lines are as many of its pixels wide

    // When all of its lines keep their thickness without smoothing.
    bool is_sharp() const { return std::fmod(shown_width * float(block), float(width)) == 0; }
};

constexpr int OSD_MOST_OVERLAYS = 4;

// What there is to see over a picture of this size, from the bottom up. Returns the number. Call it
// once for each present.
int host_osd_overlays(int picture_width, int picture_height,
                      OsdOverlay (&overlays)[OSD_MOST_OVERLAYS]);
