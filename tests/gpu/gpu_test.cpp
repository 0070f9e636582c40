// The GPU through its ports, with the software renderer behind it.

#include <gtest/gtest.h>

#include <cstring>
#include <initializer_list>
#include <vector>

#include "core/memory_bus.h"
#include "frontend/video_timing.h"
#include "gpu/colour_model.h"
#include "gpu/gpu_ports.h"
#include "gpu/gpu_snapshot.h"
#include "gpu/renderer_table.h"
#include "gpu/scanout.h"
#include "gpu/vblank.h"
#include "gpu/vram_dirty.h"

namespace {

constexpr uint32_t xy(int x, int y) {
    return (uint32_t(x) & 0xFFFF) | uint32_t(y) << 16;
}

class Gpu : public ::testing::Test {
  protected:
    void SetUp() override {
        gpu_init();
        gp0({0xE3000000, 0xE4000000 | 1023 | 511 << 10});
    }

    static void gp0(std::initializer_list<uint32_t> words) {
        for (uint32_t word : words) {
            gpu_write_gp0(word);
        }
    }
    static uint16_t pixel(int x, int y) { return gpu_vram_peek(uint32_t(x), uint32_t(y)); }
};

TEST_F(Gpu, UploadsAndDownloadsWrapAtTheEdgesAndKeepMaskBits) {
    // 3 x 3 pixels around VRAM's corner: an odd number, so half a word stays over.
    gp0({0xA0000000, xy(1023, 511), xy(3, 3), 0x00020001, 0x00040003, 0x00060005, 0x80080007,
         0xFFFF0009});
    const uint16_t expected[3][3] = {{1, 2, 3}, {4, 5, 6}, {7, 0x8008, 9}};
    for (int i = 0; i < 9; ++i) {
        EXPECT_EQ(pixel((1023 + i % 3) & 1023, (511 + i / 3) & 511), expected[i / 3][i % 3]) << i;
    }
    EXPECT_EQ(pixel(2, 1), 0) << "the spare half word was drawn";

    gp0({0xE6000003});  // set the mask bit, and keep pixels that have it
    gp0({0xA0000000, xy(0, 1), xy(2, 1), 0x00110011});
    EXPECT_EQ(pixel(0, 1), 0x8008);
    EXPECT_EQ(pixel(1, 1), 0x8011);

    gp0({0xC0000000, xy(1023, 1), xy(3, 1)});
    EXPECT_TRUE(gpu_read_gpustat() & 1 << 27);
    EXPECT_EQ(gpu_read_gpuread(), 0x80080007u);
    EXPECT_EQ(gpu_read_gpuread(), 0x00008011u);
    EXPECT_FALSE(gpu_read_gpustat() & 1 << 27);
    EXPECT_EQ(gpu_read_gpuread(), 0x00008011u) << "the last word stays";
}

}  // namespace
