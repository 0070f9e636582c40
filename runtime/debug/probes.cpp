#include "debug/probes.h"

#include "core/time/frame_count.h"
#include "debug/event_ring.h"
#include "debug/guest_cycles.h"
#include "debug/hooks.h"
#include "debug/server.h"

CPUState* debug_cpu_ptr = nullptr;
uint32_t g_psx_last_fn_entry = 0;

namespace {

constexpr uint32_t UNKNOWN_TARGETS_COUNTED = 1024;

struct CountedTarget {
    uint32_t physical;  // 0: free
    uint64_t count;
};

struct {
    UnknownDispatchRing unknown;
    CountedTarget targets[UNKNOWN_TARGETS_COUNTED];
    uint32_t unique;
} s;

void count_target(uint32_t physical) {
    for (uint32_t probe = 0; probe < UNKNOWN_TARGETS_COUNTED; probe++) {
        CountedTarget& slot = s.targets[((physical >> 2) + probe) % UNKNOWN_TARGETS_COUNTED];
        if (slot.physical == physical) {
            slot.count++;
            return;
        }
        if (slot.physical == 0) {
            slot = {physical, 1};
            s.unique++;
            return;
        }
    }
}

}  // namespace

void debug_server_set_cpu(CPUState* cpu) {
    debug_cpu_ptr = cpu;
    guest_cycle_profile_install();
    event_ring_install();
    debug_server_cpu_is_ready();
}

void psx_unknown_dispatch_record(uint32_t address, uint32_t physical, uint32_t ra, uint32_t a0,
                                 uint32_t a1) {
    s.unknown.add({address, physical, ra, a0, a1, uint32_t(s_frame_count)});
    count_target(physical);
}

const UnknownDispatchRing& crash_trace_unknown_get() {
    return s.unknown;
}

void UnknownDispatch::list_fields(uint64_t number, JsonObject& to) const {
    to.add({{"seq", number},
            {"addr", hex(address)},
            {"phys", hex(physical)},
            {"ra", hex(ra)},
            {"a0", hex(a0)},
            {"a1", hex(a1)},
            {"frame", frame}});
}

uint32_t crash_trace_unknown_unique_get() {
    return s.unique;
}
