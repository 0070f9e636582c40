#include "gpu/split_screen.h"

#include <cstdlib>

#include "gpu/gpu_registers.h"

SplitScreen g_split_screen;

void SplitScreen::note_draw_area() {
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const int left = int(gpu.draw_area_left), right = int(gpu.draw_area_right);
    const int x = int(display.display_x), w = int(display.width);
    if (display.blanked || display.depth24 || w < 256 || w % 2 != 0 || display.height < 128 ||
        x + w > VRAM_WIDTH || int(display.display_y) + display.height > VRAM_HEIGHT ||
        left >= right || gpu.draw_area_top >= gpu.draw_area_bottom) {
        return;
    }
    if (width && (width != w || height != display.height)) {
        left_seen = right_seen = false;
    }
    width = uint16_t(w);
    height = uint16_t(display.height);

    const int tolerance = w < 288 ? 8 : w / 32, center = x + w / 2;
    left_seen |= left <= x + tolerance && std::abs(right - (center - 1)) <= tolerance;
    right_seen |= std::abs(left - center) <= tolerance && right >= x + w - 1 - tolerance;
}

void SplitScreen::end_frame() {
    if (width && (width != last_width || height != last_height)) {
        left_frames = right_frames = 255;
        last_width = width;
        last_height = height;
    }
    auto age = [](uint8_t& frames, bool seen) { frames = seen ? 0 : frames + (frames < 255); };
    age(left_frames, left_seen);
    age(right_frames, right_seen);
    left_seen = right_seen = false;
    width = height = 0;
}
