#include "debug/device_trace.h"

#include <iterator>

#include "core/code/function_trace.h"
#include "debug/hooks.h"
#include "support/record_ring.h"

int g_device_trace_armed = 0;

namespace {

RecordRing<DeviceTraceEntry, DEVICE_RECORDS_KEPT> s_ring;

}  // namespace

void device_trace_arm(int on) {
    g_device_trace_armed = on != 0;
}

void device_trace_request_seen(uint32_t line, uint32_t value) {
    s_ring.add({s_ring.total(), parity_host_cycle(), parity_host_frame(), line, value});
}

void device_trace_reset() {
    s_ring.clear();
}

int device_trace_is_armed() {
    return g_device_trace_armed;
}

uint64_t device_trace_total() {
    return s_ring.total();
}

uint32_t device_trace_get(DeviceTraceEntry* entries, uint32_t max) {
    return uint32_t(s_ring.copy_newest(entries, max));
}

const char* device_source_str(uint32_t line) {
    static constexpr const char* NAMES[] = {"vblank", "gpu",  "cdrom", "dma", "timer0", "timer1",
                                            "timer2", "sio0", "sio1",  "spu", "pio"};
    return line < std::size(NAMES) ? NAMES[line] : "?";
}
