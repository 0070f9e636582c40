#include "frontend/picture/depth24_staging.h"

#include <algorithm>

#include "gpu/mdec.h"
#include "gpu/scanout.h"
#include "settings/settings.h"

namespace {

constexpr int BLACK_FRAMES = 2;
// Hundredths of a second since the last decoded picture.
constexpr uint32_t DECODING = 3, BETWEEN_FILMS = 30;

struct Cutover {
    bool armed = true;  // the next picture begins a film
    bool was_decoding = false;
    int black_frames_left = 0;
} cutover;

}  // namespace

void depth24_cutover_reset() {
    cutover = {};
}

void depth24_cutover_tick(bool depth24) {
    if (!depth24) {
        cutover.black_frames_left = 0;
        cutover.armed = true;
        return;
    }
    const bool decoding = mdec_recently_active(DECODING);
    cutover.armed = cutover.armed || !mdec_recently_active(BETWEEN_FILMS);
    if (decoding && !cutover.was_decoding && cutover.armed) {
        cutover.black_frames_left = BLACK_FRAMES;
        cutover.armed = false;
    }
    cutover.was_decoding = decoding;
}

void depth24_stage_scanout(const GpuDisplayInfo& info, uint32_t* pixels, int width) {
    const int crop = g_settings.video.depth24_trailing_margin;
    const int rows = gpu_depth24_stage_scanout(&info, pixels, width, crop);
    if (rows > 0 && width >= 8 && cutover.black_frames_left > 0) {
        --cutover.black_frames_left;
        std::fill_n(pixels, size_t(width) * info.frame_height, 0xFF000000);
    }
}
