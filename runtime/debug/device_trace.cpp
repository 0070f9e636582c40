#include "debug/device_trace.h"

#include <iterator>

#include "core/code/function_trace.h"
#include "debug/hooks.h"

int g_device_trace_armed = 0;

namespace {

DeviceTraceRing s_ring;

}  // namespace

void device_trace_arm(int on) {
    g_device_trace_armed = on != 0;
}

void device_trace_request_seen(uint32_t line, uint32_t value) {
    s_ring.add({parity_host_cycle(), parity_host_frame(), line, value});
}

void device_trace_reset() {
    s_ring.clear();
}

int device_trace_is_armed() {
    return g_device_trace_armed;
}

const DeviceTraceRing& device_trace_get() {
    return s_ring;
}

const char* device_source_str(uint32_t line) {
    static constexpr const char* NAMES[] = {"vblank", "gpu",  "cdrom", "dma", "timer0", "timer1",
                                            "timer2", "sio0", "sio1",  "spu", "pio"};
    return line < std::size(NAMES) ? NAMES[line] : "?";
}

void DeviceTraceEntry::list_fields(uint64_t number, JsonObject& to) const {
    to.add({{"seq", number},
            {"cycle", cycle},
            {"frame", frame},
            {"srcn", line},
            {"src", device_source_str(line)},
            {"detail", value}});
}
