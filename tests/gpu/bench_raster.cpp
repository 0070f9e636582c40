// How fast the software renderer draws, beside the speed at which this machine copies memory.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <random>
#include <vector>

#include "gpu/gpu_ports.h"
#include "gpu/soft_renderer.h"

namespace {

std::vector<uint16_t> vram(1024 * 512);

// Seconds for one call, measured over at least a fifth of a second.
template <typename Work>
double seconds(Work&& work) {
    using Clock = std::chrono::steady_clock;
    double best = 1e9;
    for (int attempt = 0; attempt < 5; ++attempt) {
        int calls = 0;
        auto start = Clock::now();
        std::chrono::duration<double> spent{};
        do {
            work();
            ++calls;
            spent = Clock::now() - start;
        } while (spent.count() < 0.05);
        best = std::min(best, spent.count() / calls);
    }
    return best;
}

double copy_speed;  // pixels a second

void report(const char* what, double pixels, double time) {
    std::printf("%-46s %8.0f Mpixel/s  %5.1f %% of a copy\n", what, pixels / time / 1e6,
                100 * pixels / time / copy_speed);
}

// A frame of small triangles all over a 320 x 240 picture.
struct Mesh {
    int x[3], y[3], u[3], v[3];
};

std::vector<Mesh> mesh() {
    std::mt19937 random(1);
    auto pick = [&](int low, int high) {
        return std::uniform_int_distribution<int>(low, high)(random);
    };
    std::vector<Mesh> triangles(3000);
    for (Mesh& t : triangles) {
        int x = pick(10, 300), y = pick(10, 220), size = 5;
        for (int i = 0; i < 3; ++i) {
            t.u[i] = pick(0, 255);
            t.v[i] = pick(0, 255);
        }
        t.x[0] = x - size + pick(-2, 2), t.x[1] = x + size + pick(-2, 2), t.x[2] = x + pick(-2, 2);
        t.y[0] = y - size / 2, t.y[1] = y + pick(-2, 2), t.y[2] = y + size / 2 + 2;
    }
    return triangles;
}

}  // namespace

int main() {
    std::vector<uint16_t> other(vram.size());
    for (size_t i = 0; i < vram.size(); ++i) {
        vram[i] = uint16_t(i * 40503 >> 3) | 1;
    }
    copy_speed =
        double(vram.size()) / seconds([&] { std::memcpy(other.data(), vram.data(), 1 << 20); });
    std::printf("plain copy: %.0f Mpixel/s\n", copy_speed / 1e6);

    sw_renderer_init(vram.data());
    sw_set_draw_area(0, 0, 511, 239);
    const double screen = 512 * 240;
    const uint16_t page = 8, page15 = 8 | 2 << 7;
    report("flat rectangle", screen, seconds([] { sw_draw_flat_rect(0, 0, 512, 240, 0x1234); }));
    report("flat triangles", screen, seconds([] {
               sw_draw_flat_triangle(0, 0, 512, 0, 0, 240, 0x1234);
               sw_draw_flat_triangle(0, 240, 512, 0, 512, 240, 0x4321);
           }));
    report("smooth triangles", screen, seconds([] {
               sw_draw_gouraud_triangle(0, 0, 0x1F, 512, 0, 0x3E0, 0, 240, 0x7C00);
               sw_draw_gouraud_triangle(0, 240, 0x1F, 512, 0, 0x3E0, 512, 240, 0x7C00);
           }));
    auto textured = [&](uint16_t texpage) {
        return seconds([&] {
            sw_draw_textured_triangle(0, 0, 0, 0, 512, 0, 255, 0, 0, 240, 0, 255, 0, 500, texpage);
            sw_draw_textured_triangle(0, 240, 0, 255, 512, 0, 255, 0, 512, 240, 255, 255, 0, 500,
                                      texpage);
        });
    };
    auto sprites = [&] {
        return seconds([&] {
            for (int y = 0; y < 240; y += 16) {
                for (int x = 0; x < 512; x += 16) {
                    sw_draw_textured_rect(x, y, 16, 16, x & 255, y, 0, 500, page);
                }
            }
        });
    };
    report("textured triangles, 4 bits", screen, textured(page));
    report("textured triangles, 15 bits", screen, textured(page15));
    report("textured 16x16 sprites, 4 bits", screen, sprites());
    sw_set_semi_transparency(1, 1);
    report("flat rectangle, blended", screen,
           seconds([] { sw_draw_flat_rect(0, 0, 512, 240, 0x1234); }));
    sw_set_color_modulation(100, 150, 200, 0);
    report("textured triangles, 4 bits, modulated, blended", screen, textured(page));
    report("textured sprites, 4 bits, modulated, blended", screen, sprites());

    const std::vector<Mesh> triangles = mesh();
    sw_set_semi_transparency(0, 0);
    double covered = 0;
    for (const Mesh& t : triangles) {
        covered += std::abs((t.x[1] - t.x[0]) * (t.y[2] - t.y[0]) -
                            (t.x[2] - t.x[0]) * (t.y[1] - t.y[0])) /
                   2.0;
    }
    std::printf("a frame of 3000 triangles that cover %.0f pixels:\n", covered);
    double frame = seconds([&] {
        for (const Mesh& t : triangles) {
            sw_draw_textured_triangle(t.x[0], t.y[0], t.u[0], t.v[0], t.x[1], t.y[1], t.u[1],
                                      t.v[1], t.x[2], t.y[2], t.u[2], t.v[2], 0, 500, page);
        }
    });
    std::printf("  textured: %.3f ms\n", frame * 1e3);
    frame = seconds([&] {
        for (const Mesh& t : triangles) {
            sw_draw_shaded_textured_triangle(t.x[0], t.y[0], t.u[0], t.v[0], 0x808080, t.x[1],
                                             t.y[1], t.u[1], t.v[1], 0x406080, t.x[2], t.y[2],
                                             t.u[2], t.v[2], 0xFF8040, 0, 500, page);
        }
    });
    std::printf("  textured and shaded: %.3f ms\n", frame * 1e3);

    gpu_init();
    std::copy(vram.begin(), vram.end(), gpu_get_vram());
    gpu_write_gp0(0xE4000000 | 319 | 239 << 10);
    frame = seconds([&] {
        for (const Mesh& t : triangles) {
            gpu_write_gp0(0x24808080);
            for (int i = 0; i < 3; ++i) {
                gpu_write_gp0(uint32_t(t.x[i] | t.y[i] << 16));
                gpu_write_gp0(uint32_t(t.u[i] | t.v[i] << 8 | 8 << 16));
            }
        }
    });
    std::printf("  textured, from GP0 words: %.3f ms\n", frame * 1e3);
    const std::vector<uint8_t> upload(256 * 256 * 2);
    frame = seconds([&] {
        gpu_write_gp0(0xA0000000);
        gpu_write_gp0(0);
        gpu_write_gp0(256 | 256 << 16);
        gpu_write_gp0_words(0, upload.data(), uint32_t(upload.size() / 4));
    });
    std::printf("upload of 256 x 256 pixels: %.3f ms\n", frame * 1e3);
}
