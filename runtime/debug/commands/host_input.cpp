// The host's side of the game, as its player uses it: keys, buttons, the mouse, pauses, the window.
#include "debug/test_events.h"

#include <string_view>

#include "debug/commands/command.h"
#include "frontend/host_services.h"
#include "frontend/menus/menu_host.h"
#include "frontend/picture/display_aspect.h"
#include "frontend/picture/video_settings.h"
#include "frontend/window.h"

namespace {

// One event when "down" says which, else a tap.
void push_button(const char* request, Reply& reply, int (*push)(const char* name, int down)) {
    const std::string name = json_get_str(request, "name", 63).value_or("");
    const int down = json_get_int(request, "down", -1);
    reply.set_ok(down >= 0 ? push(name.c_str(), down)
                           : push(name.c_str(), 1) && push(name.c_str(), 0));
}

void handle_host_key(const char* request, Reply& reply) {
    push_button(request, reply, psx_debug_push_host_key);
}

void handle_host_button(const char* request, Reply& reply) {
    push_button(request, reply, psx_debug_push_host_button);
}

void handle_host_gamepad(const char* request, Reply& reply) {
    reply.set_ok(psx_debug_plug_host_gamepad(json_get_int(request, "plugged", 1),
                                             uint32_t(json_get_int(request, "held", 0))));
}

void handle_host_mouse(const char* request, Reply& reply) {
    reply.set_ok(psx_debug_push_host_mouse(json_get_int(request, "wheel", 0),
                                           float(json_get_int(request, "x", 0)),
                                           float(json_get_int(request, "y", 0))));
}

void handle_host_pause(const char* request, Reply& reply) {
    const auto on = json_get_flag(request, "on");
    if (on == true) {
        reply.set_ok(psx_host_pause_push("debug"));
    } else if (on == false) {
        psx_host_pause_pop();
    }
    reply.add({{"depth", psx_host_pause_depth()}});
}

void handle_debug_key(const char* request, Reply& reply) {
    const int key = json_get_int(request, "key", -1);
    const bool digit = key >= 0 && key <= 9, letter = key >= 110 && key <= 112;
    char state[256] = "";
    reply.set_ok((digit || letter) &&
                 psx_debug_toggle_key(char(digit ? '0' + key : key - 12), state, sizeof state));
    reply.add({{"state", state}});
}

void handle_window_size(const char* request, Reply& reply) {
    const int width = json_get_int(request, "w", -1), height = json_get_int(request, "h", -1);
    if (!psx_debug_window_size(width, height)) {
        return reply.fail("need a window and 64<=w,h<=16384");
    }
    reply.add({{"w", width}, {"h", height}});
}

void handle_display_aspect(const char* request, Reply& reply) {
    const int width = json_get_int(request, "num", -1), height = json_get_int(request, "den", -1);
    const bool adaptive = json_get_int(request, "adaptive", 0) != 0;
    if (!psx_debug_display_aspect(uint32_t(width), uint32_t(height), adaptive)) {
        return reply.fail("invalid display aspect (4:3 or wider, terms 1..99)");
    }
    reply.add({{"num", width}, {"den", height}, {"adaptive", int(adaptive)}});
}

void handle_scanline(const char* request, Reply& reply) {
    float strength;
    const bool now = psx_video_get_scanlines(&strength);
    const int percent = json_get_int(request, "pct", -1);
    if (percent >= 0 && percent <= 100) {
        strength = float(percent) / 100;
    }
    psx_video_set_scanlines(json_get_switch(request, "on").value_or(now), strength);
    const bool on = psx_video_get_scanlines(&strength);
    reply.add({{"scanlines", int(on)}, {"strength_pct", int(strength * 100 + 0.5f)}});
}

void handle_menu_host(const char*, Reply& reply) {
    reply.splice(text_from<size_t>(1024, psx_debug_menu_host_json));
}

constexpr Command ROWS[] = {
    {"host_key", "name:text down", handle_host_key},
    {"host_button", "name:text down", handle_host_button},
    {"host_gamepad", "plugged held", handle_host_gamepad},
    {"host_mouse", "x y wheel", handle_host_mouse},
    {"host_pause", "on", handle_host_pause},
    {"debug_key", "key", handle_debug_key},
    {"window_size", "w h", handle_window_size},
    {"display_aspect", "num den adaptive", handle_display_aspect},
    {"scanline", "on pct", handle_scanline},
    {"menu_host", "", handle_menu_host},
};

}  // namespace

const CommandFamily HOST_INPUT_COMMANDS = ROWS;
