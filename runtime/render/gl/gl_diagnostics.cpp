#include "render/gl/gl_diagnostics.h"

#include <algorithm>
#include <vector>

#include "render/gl/gl_device.h"
#include "render/gl/gl_state.h"
#include "render/hw_batch.h"
#include "render/hw_operations.h"
#include "render/hw_vram.h"

int gl_renderer_fbo_peek(int x, int y, int width, int height, uint16_t* pixels) {
    const PixelRect area = {x, y, x + width - 1, y + height - 1};
    if (!gl_state.context || area.empty() || !WHOLE_VRAM.contains(area)) {
        return 0;
    }
    hw_take_back("fbo_peek");
    hw_vram_settle();
    hw_vram_pack();
    gl.BindFramebuffer(GL_FRAMEBUFFER, gl_state.vram.framebuffer);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 2);
    gl.ReadPixels(x, y, width, height, GL_RED_INTEGER, GL_UNSIGNED_SHORT, pixels);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 4);
    return 1;
}

int gl_renderer_vram_diff(int* count, GlVramBox* box, int32_t places[8][2], uint16_t values[8][2]) {
    constexpr int KEPT_EVERY = 977, KEPT = 8;
    std::vector<uint16_t> card(VRAM_WIDTH * VRAM_HEIGHT);
    if (!gl_renderer_fbo_peek(0, 0, VRAM_WIDTH, VRAM_HEIGHT, card.data())) {
        return 0;
    }
    const uint16_t* ram = gpu_get_vram();
    int kept = 0;
    *count = 0;
    *box = {VRAM_WIDTH, VRAM_HEIGHT, -1, -1};
    for (int y = 0; y < VRAM_HEIGHT; ++y) {
        for (int x = 0; x < VRAM_WIDTH; ++x) {
            const int i = y * VRAM_WIDTH + x;
            if (card[size_t(i)] == ram[i]) {
                continue;
            }
            *box = {std::min(box->left, x), std::min(box->top, y), std::max(box->right, x),
                    std::max(box->bottom, y)};
            if (++*count % KEPT_EVERY == 1 && kept < KEPT) {
                places[kept][0] = x;
                places[kept][1] = y;
                values[kept][0] = card[size_t(i)];
                values[kept++][1] = ram[i];
            }
        }
    }
    return kept + 1;
}

void gl_renderer_draw_counts(uint64_t* triangles, uint64_t* batches, uint64_t* draw_calls) {
    hw_take_back("draw_counts");
    const HwBatchCounts counts = hw_batch_counts();
    *triangles = counts.vertices / 3;
    *batches = counts.flushes;
    *draw_calls = gl_draw_calls();
}
