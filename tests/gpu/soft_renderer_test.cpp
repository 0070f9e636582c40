#include "gpu/soft_renderer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "gpu/soft_pixels.h"
#include "gpu/vram_dirty.h"
#include "plain_raster.h"

namespace {

uint16_t pack(const int (&c)[3]) {
    return uint16_t(c[0] | c[1] << 5 | c[2] << 10);
}
uint32_t pack24(const int (&c)[3]) {
    return uint32_t(c[0] << 3 | c[1] << 11 | c[2] << 19);
}

class SoftRenderer : public ::testing::Test {
  protected:
    void SetUp() override {
        std::uniform_int_distribution<int> any(0, 0xFFFF);
        for (uint16_t& pixel : vram) {
            pixel = uint16_t(any(random));
            pixel = any(random) < 0x2000 ? 0 : pixel;  // some transparent texels
        }
        sw_renderer_init(vram.data());
    }
    void TearDown() override { sw_renderer_set_scale(1); }

    int pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); }

    std::mt19937 random{1};
    std::vector<uint16_t> vram = std::vector<uint16_t>(1024 * 512);
};

TEST_F(SoftRenderer, BlendsEveryPairOfChannelValues) {
    auto check = [](auto mode) {
        constexpr Blend MODE = decltype(mode)::value;
        for (int back = 0; back < 32; ++back) {
            for (int front = 0; front < 32; ++front) {
                // Different neighbours, so that a carry from one channel to the next would show.
                int result = PlainRaster::blend_channel(MODE, back, front);
                int other = PlainRaster::blend_channel(MODE, front, back);
                uint16_t a = uint16_t(back | front << 5 | back << 10);
                uint16_t b = uint16_t(front | back << 5 | front << 10);
                ASSERT_EQ((blend_colors<MODE, uint16_t>(a, b)), result | other << 5 | result << 10)
                    << "mode " << MODE << " back " << back << " front " << front;
            }
        }
    };
    check(std::integral_constant<Blend, BLEND_AVERAGE>());
    check(std::integral_constant<Blend, BLEND_ADD>());
    check(std::integral_constant<Blend, BLEND_SUBTRACT>());
    check(std::integral_constant<Blend, BLEND_ADD_QUARTER>());
}

// Thousands of random triangles under random drawing states, compared with the plain rasteriser.
TEST_F(SoftRenderer, DrawsTrianglesAsThePlainRasteriserDoes) {
    PlainRaster plain;
    plain.vram = vram;
    for (int round = 0; round < 6000; ++round) {
        auto kind = PlainRaster::Kind(round & 3);
        int size = round % 16 == 0 ? 600 : round % 2 ? 40 : 12;
        int x = pick(-50, 1050), y = pick(-50, 530);
        PlainRaster::Corner p[3];
        for (PlainRaster::Corner& corner : p) {
            corner.x = x + pick(-size, size);
            corner.y = y + pick(-size, size) / 2;
            corner.u = pick(0, 255);
            corner.v = pick(0, 255);
            for (int& channel : corner.c) {
                channel = pick(0, 31);
            }
        }
        if (kind == PlainRaster::FLAT) {
            std::copy_n(p[0].c, 3, p[1].c);
            std::copy_n(p[0].c, 3, p[2].c);
        }
        plain.blend = pick(-1, 3);
        plain.mask_set = pick(0, 3) == 0;
        plain.mask_check = pick(0, 3) == 0;
        plain.raw = pick(0, 1);
        plain.window = pick(0, 2) ? 0 : uint32_t(pick(0, 0xFFFFF));
        std::generate_n(plain.mod, 3, [&] { return pick(0, 31); });
        const int area[4] = {pick(0, 200), pick(0, 100), pick(800, 1023), pick(400, 511)};
        std::copy_n(area, 4, plain.area);
        sw_set_draw_area(area[0], area[1], area[2], area[3]);
        sw_set_semi_transparency(plain.blend >= 0, plain.blend);
        sw_set_mask_bits(plain.mask_set, plain.mask_check);
        sw_set_texture_window(plain.window);
        sw_set_color_modulation(plain.mod[0] * 8, plain.mod[1] * 8, plain.mod[2] * 8, plain.raw);

        uint16_t clut_x = uint16_t(pick(0, 63) * 16), clut_y = uint16_t(pick(0, 511));
        uint16_t page = uint16_t(pick(0, 511));
        plain.triangle(kind, p, clut_x, clut_y, page);
        switch (kind) {
            case PlainRaster::FLAT:
                sw_draw_flat_triangle(p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y, pack(p[0].c));
                break;
            case PlainRaster::GOURAUD:
                sw_draw_gouraud_triangle(p[0].x, p[0].y, pack(p[0].c), p[1].x, p[1].y, pack(p[1].c),
                                         p[2].x, p[2].y, pack(p[2].c));
                break;
            case PlainRaster::TEXTURED:
                sw_draw_textured_triangle(p[0].x, p[0].y, p[0].u, p[0].v, p[1].x, p[1].y, p[1].u,
                                          p[1].v, p[2].x, p[2].y, p[2].u, p[2].v, clut_x, clut_y,
                                          page);
                break;
            default:
                sw_draw_shaded_textured_triangle(p[0].x, p[0].y, p[0].u, p[0].v, pack24(p[0].c),
                                                 p[1].x, p[1].y, p[1].u, p[1].v, pack24(p[1].c),
                                                 p[2].x, p[2].y, p[2].u, p[2].v, pack24(p[2].c),
                                                 clut_x, clut_y, page);
        }
        auto [ours, expected] = std::mismatch(vram.begin(), vram.end(), plain.vram.begin());
        ASSERT_EQ(ours, vram.end())
            << "round " << round << " kind " << kind << " at " << (ours - vram.begin()) % 1024
            << "," << (ours - vram.begin()) / 1024 << ": " << *ours << " instead of " << *expected;
    }
}

}  // namespace
