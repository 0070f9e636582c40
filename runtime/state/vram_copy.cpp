#include "state/vram_copy.h"

#include <cstdio>
#include <cstring>
#include <vector>

#include "gpu/gpu_ports.h"
#include "gpu/presenter.h"
#include "gpu/renderer_table.h"
#include "gpu/vram_dirty.h"

namespace {

constexpr size_t PIXELS = size_t(VRAM_WIDTH) * VRAM_HEIGHT;

struct VramCopy {
    uint16_t pixels[PIXELS];
    bool follows;  // equal to VRAM but for the rows that the GPU noted
    VramCopyStats stats;
} s;

void copy_everything() {
    gr_vram_transfer_out(0, 0, VRAM_WIDTH, VRAM_HEIGHT, s.pixels);
    s.stats = {};
}

void copy_changed_rows(const uint16_t* vram) {
    const uint64_t* changed = gpu_vram_dirty_mask();
    for (size_t row = 0; row < VRAM_HEIGHT; row++) {
        if (changed[row / 64] >> (row % 64) & 1) {
            std::memcpy(s.pixels + row * VRAM_WIDTH, vram + row * VRAM_WIDTH, VRAM_WIDTH * 2);
        }
    }
    s.stats.incremental = true;
}

// Finds writers of VRAM that forget to note their rows.
void verify() {
    std::vector<uint16_t> vram(PIXELS);
    gr_vram_transfer_out(0, 0, VRAM_WIDTH, VRAM_HEIGHT, vram.data());
    if (std::memcmp(vram.data(), s.pixels, VRAM_BYTES) != 0) {
        std::fprintf(stderr,
                     "tessarune: VRAM dirty VERIFY FAIL dirty_rows=%u incr=%d — forcing full "
                     "mirror\n",
                     s.stats.changed_rows, s.stats.incremental);
        std::memcpy(s.pixels, vram.data(), VRAM_BYTES);
        s.stats = {};
    }
}

}  // namespace

const uint16_t* vram_copy_refresh() {
    const uint16_t* vram = gpu_get_vram();
    if (!gpu_vram_dirty_tracking() || !vram) {
        copy_everything();
        s.follows = false;
        return s.pixels;
    }
    presenter().fetch_vram();  // rows that the card drew are noted only now
    const uint32_t changed_rows = uint32_t(gpu_vram_dirty_row_count());
    if (s.follows && changed_rows < VRAM_HEIGHT) {
        copy_changed_rows(vram);
    } else {
        copy_everything();
    }
    s.stats.changed_rows = changed_rows;
    if (gpu_vram_dirty_verify_enabled()) {
        verify();
    }
    gpu_vram_dirty_clear();
    s.follows = true;
    return s.pixels;
}

void vram_copy_restore(const uint8_t* pixels) {
    std::memcpy(s.pixels, pixels, VRAM_BYTES);
    gr_vram_transfer_in(0, 0, VRAM_WIDTH, VRAM_HEIGHT, s.pixels);
    s.follows = gpu_vram_dirty_tracking() != 0;
    gpu_vram_dirty_clear();
}

VramCopyStats vram_copy_stats() {
    return s.stats;
}
