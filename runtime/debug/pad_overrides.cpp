#include "debug/pad_overrides.h"

#include "core/time/frame_count.h"
#include "debug/frame_history.h"
#include "debug/hooks.h"
#include "input/pad_protocol.h"

PadOverrides g_pad_overrides;
int g_pad_overrides_active = 0, g_debug_turbo = 0;

namespace {

uint64_t s_counted_frame;  // pads are sampled several times in a frame

void set_sticks(const PadSticks& sticks) {
    const uint8_t* axes = sticks.axes;
    sio_set_pad_sticks(0, axes[0], axes[1], axes[2], axes[3]);
}

bool route_drives(int port) {
    const InputRoute& route = g_pad_overrides.route;
    return route.active && route.port == port && !route.waits_for_load &&
           s_frame_count >= route.start_frame;
}

void count_frame(int port) {
    InputRoute& route = g_pad_overrides.route;
    PadOverride& held = g_pad_overrides.ports[port];
    if (route_drives(port)) {
        if (--route.frames_left == 0) {
            route.active = ++route.step < route.steps.size();
            route.frames_left = route.active ? route.steps[route.step].frames : 0;
        }
    } else if (held.buttons >= 0 && held.frames > 0 && --held.frames == 0) {
        held.buttons = -1;
    }
}

void apply(int port) {
    const PadOverride& held = g_pad_overrides.ports[port];
    const InputRoute& route = g_pad_overrides.route;
    const int buttons = route_drives(port) ? route.steps[route.step].buttons : held.buttons;
    if (held.connected >= 0 || buttons >= 0) {
        sio_set_pad_connected(port, held.connected != 0);
    }
    if (buttons >= 0) {
        sio_set_pad_state_slot(port, uint16_t(buttons));
    }
}

}  // namespace

void pad_overrides_apply() {
    PadOverrides& o = g_pad_overrides;
    if (s_counted_frame != s_frame_count) {
        if (s_counted_frame) {
            count_frame(0);
            count_frame(1);
        }
        s_counted_frame = s_frame_count;
    }
    if (o.host.on) {
        sio_set_pad_connected(0, 1);
        sio_set_pad_state_slot(0, o.host.buttons);
        set_sticks(o.host.sticks);
    }
    apply(0);
    apply(1);
    if (o.pad_type >= 0) {
        sio_request_pad_type(0, o.pad_type);
    }
    if (o.has_sticks) {
        set_sticks(o.sticks);
    }
}

void pad_overrides_changed() {
    const PadOverrides& o = g_pad_overrides;
    const auto in_use = [](const PadOverride& port) {
        return port.buttons >= 0 || port.connected >= 0;
    };
    const bool active = o.host.on || o.has_sticks || o.pad_type >= 0 || o.route.active ||
                        in_use(o.ports[0]) || in_use(o.ports[1]);
    if (active && !g_pad_overrides_active) {
        s_counted_frame = 0;  // the first frame counts from when it was seen
    }
    g_pad_overrides_active = active;
}

void debug_server_note_savestate_loaded() {
    g_state_loaded_frame = s_frame_count;
    InputRoute& route = g_pad_overrides.route;
    if (route.active && route.waits_for_load) {
        route.waits_for_load = false;
        route.step = 0;
        route.frames_left = route.steps[0].frames;
        route.start_frame = 0;
    }
}
