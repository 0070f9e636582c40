// The renderers on the graphics card: what they hold, and how they draw.
#include <vector>

#include "debug/commands/command.h"
#include "gpu/renderer_table.h"
#include "render/gl/gl_diagnostics.h"

namespace {

// ---- VRAM on the card ----

void handle_gl_fbo_peek(const char* request, Reply& reply) {
    const int x = json_get_int(request, "x", 0), y = json_get_int(request, "y", 0);
    const int width = json_get_count(request, "w", 8, 1, 128);
    const int height = json_get_count(request, "h", 1, 1, 128);
    std::vector<uint16_t> pixels(size_t(width) * size_t(height));
    if (!gl_renderer_fbo_peek(x, y, width, height, pixels.data())) {
        return reply.fail("GL pipeline inactive or rect out of range");
    }
    std::string digits;
    for (uint16_t pixel : pixels) {
        char text[8];
        std::snprintf(text, sizeof text, "%04x", pixel);
        digits += text;
    }
    reply.add({{"x", x},
               {"y", y},
               {"w", width},
               {"h", height},
               {"gpu_dirty", 0},
               {"pending", list({0, 0, 0, 0, 0})},
               {"pack", list({0, 0, 0, 0, 0})},
               {"hex", digits}});
}

void handle_gl_vram_diff(const char*, Reply& reply) {
    int count, places[8][2];
    GlVramBox box;
    uint16_t values[8][2];
    const int samples = gl_renderer_vram_diff(&count, &box, places, values) - 1;
    if (samples < 0) {
        return reply.fail("GL pipeline inactive");
    }
    reply.add({{"mismatches", count},
               {"bbox", list({box.left, box.top, box.right, box.bottom})},
               {"gpu_dirty", 0}});
    ReplyList differing(reply, "samples_xy_fbo_cpu");
    for (int i = 0; i < samples; i++) {
        differing.add(
            list({places[i][0], places[i][1], hex(values[i][0], 4), hex(values[i][1], 4)}));
    }
}

void handle_texture_filter(const char* request, Reply& reply) {
    if (const int mode = json_get_int(request, "mode", -1); mode >= 0) {
        gr_set_texture_filter(mode);
    }
    reply.add({{"mode", gr_texture_filter()}});
}

// ---- Rings that the renderers don't keep: gpu_timeline and present_ring tell more ----

void handle_no_events(const char*, Reply& reply) {
    reply.add({{"total", 0}, {"events", list({})}});
}

void handle_frame_perf(const char*, Reply& reply) {
    reply.fail("no frame_perf samples (GL timer queries unavailable, or no GL frames yet)");
}

void handle_batch_sites(const char*, Reply& reply) {
    reply.add({{"tex", list({})}, {"flat", list({})}});
}

constexpr Command ROWS[] = {
    {"gl_fbo_peek", "x y w h", handle_gl_fbo_peek},
    {"gl_vram_diff", "", handle_gl_vram_diff},
    {"texture_filter", "mode", handle_texture_filter},
    {"gl_coh_ring", "n frame_min", handle_no_events},
    {"gl_present_ring", "n", handle_no_events},
    {"frame_perf", "", handle_frame_perf},
    {"batch_sites", "", handle_batch_sites},
    {"synth_recurse", "", [](const char*, Reply& reply) { reply.stay_silent(); }},
};

}  // namespace

const CommandFamily renderer_commands = ROWS;
