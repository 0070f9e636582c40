#include "frontend/picture/render_thread_host.h"

#include <cstdio>

#include "frontend/frame_pacing.h"
#include "gpu/renderer_table.h"
#include "render/gl/framegen/frame_generation.h"
#include "render/gl/gl_render_thread.h"
#include "settings/settings.h"

namespace {

constexpr int VARIABLE_REFRESH = 2;  // of the vsync setting

void start() {
    gl_renderer_set_present_thread(g_settings.video.present_thread,
                                   g_settings.video.present_thread_slots);
    if (!gl_renderer_render_thread_start(g_settings.video.render_thread_frames)) {
        std::puts(
            "tessarune: render thread requested but not started (needs the OpenGL backend without "
            "netplay, frame interpolation or a 24-bit display)");
        if (g_settings.video.frame_generation) {
            std::puts("tessarune: Smooth motion (frame generation) needs the render thread; off");
        }
        return;
    }
    apply_present_cadence();
    log_present_cadence();
    std::printf("tessarune: render thread on (OpenGL, %d frame(s) in flight)\n",
                g_settings.video.render_thread_frames);
    gl_renderer_set_frame_generation_method(g_settings.video.frame_generation_method);
    if (g_settings.video.frame_generation) {
        gl_renderer_set_frame_generation(1);
        std::puts(
            "tessarune: Smooth motion (frame generation) on (render thread, from surplus only)");
    }
}

}  // namespace

void follow_render_thread() {
    if (!g_settings.video.render_thread) {
        return;
    }
    static bool started = false;
    if (!started) {
        started = true;
        start();
    }
    if (g_settings.video.frame_generation) {
        const bool highest =
            g_settings.video.vsync == VARIABLE_REFRESH && host_highest_refresh_hz() > 0;
        const double guest_period_ms = guest_frame_period_ms();
        gl_renderer_frame_gen_configure(highest ? host_highest_refresh_hz() : host_refresh_hz(),
                                        guest_period_ms > 0 ? 1000 / guest_period_ms : 0);
    }
    gl_renderer_render_thread_frame_boundary();
}
