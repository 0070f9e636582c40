#include "core/code/boundary_probe.h"

#include <cstdio>
#include <cstdlib>

#include "core/code/function_trace.h"
#include "core/code/ram_dispatch.h"
#include "core/code/run_records.h"
#include "core/cpu/exceptions.h"
#include "core/time/cycles.h"
#include "guest/dispatch_state.h"

uint32_t g_callret_lo = 0;
uint32_t g_callret_hi = 0;
CallReturn g_callret_ring[CALL_RETURNS_KEPT];
uint64_t g_callret_seq = 0;

namespace {

struct {
    uint32_t watched[32];
    int count;
    int crossings_per_frame, stack_kb, first_frame;
} s_probe;

CallReturn::CallReturnRegisters registers_of(const CPUState* cpu, uint32_t pc) {
    const uint32_t* r = cpu->gpr;
    return {pc, r[GPR_RA], r[GPR_SP], r[16], r[19], r[GPR_V0]};
}

uint32_t exceptions_taken() {
    uint64_t taken;
    psx_get_freeze_diag(nullptr, nullptr, nullptr, nullptr, &taken, nullptr);
    return uint32_t(taken);
}

}  // namespace

int callret_begin(CPUState* cpu, uint32_t call_pc, uint32_t target) {
    if (call_pc < g_callret_lo || call_pc >= g_callret_hi) {
        return -1;
    }
    const int slot = int(g_callret_seq++ % CALL_RETURNS_KEPT);
    g_callret_ring[slot] = {.cycle = psx_get_cycle_count(),
                            .frame = parity_host_frame(),
                            .call_pc = call_pc,
                            .target = target,
                            .before = registers_of(cpu, call_pc),
                            .compiled_dispatches = uint32_t(g_dispatch_static_hits),
                            .interpreted_runs = uint32_t(g_dirty_ram_blocks_run),
                            .exceptions = exceptions_taken()};
    return slot;
}

void callret_end(int slot, CPUState* cpu, int path) {
    CallReturn& call = g_callret_ring[slot];
    call.after = registers_of(cpu, cpu->pc);
    call.path = path;
    call.bailed = g_psx_call_bail;
    call.leaves_handler = g_rfe_escape_pending;
    call.escape_reason = g_exc_escape_reason;
    call.in_exception = psx_get_in_exception();
    call.compiled_dispatches = uint32_t(g_dispatch_static_hits) - call.compiled_dispatches;
    call.interpreted_runs = uint32_t(g_dirty_ram_blocks_run) - call.interpreted_runs;
    call.exceptions = exceptions_taken() - call.exceptions;
    call.last_function = g_debug_current_func_addr;
}

void dirty_ram_xprobe_arm(int crossings_per_frame, int stack_kb, int first_frame) {
    s_probe.crossings_per_frame = crossings_per_frame;
    s_probe.stack_kb = stack_kb;
    s_probe.first_frame = first_frame;
}

void dirty_ram_xprobe_watch_set(const char* addresses) {
    constexpr int MOST = sizeof s_probe.watched / sizeof *s_probe.watched;
    s_probe.count = 0;
    while (s_probe.count < MOST) {
        char* end;
        const unsigned long address = std::strtoul(addresses, &end, 0);
        if (end == addresses) {
            break;
        }
        s_probe.watched[s_probe.count++] = address & 0x1FFFFFFF;
        addresses = end + (*end == ',' || *end == ';');
    }
}

int dirty_ram_xprobe_watch_count() {
    return s_probe.count;
}

int dirty_ram_xprobe_watch_get(int index, uint32_t* physical) {
    if (index < 0 || index >= s_probe.count) {
        return 0;
    }
    *physical = s_probe.watched[index];
    return 1;
}

int dirty_ram_re954_json(char*, size_t) {
    return 0;
}

// No native overlay library makes calls yet.
int dirty_ram_xprobe_json(char* text, size_t size) {
    return std::snprintf(text, size,
                         "{\"tripped\":0,\"trip_frame\":0,\"mixed_depth_now\":%d,"
                         "\"first_depth_frame\":0,\"first_depth_cycle\":0,\"frame_trip\":%d,"
                         "\"stk_kb_trip\":%d,\"warmup\":%d,\"watched\":[],\"summary\":[],"
                         "\"detail\":[]}",
                         g_mixed_depth, s_probe.crossings_per_frame, s_probe.stack_kb,
                         s_probe.first_frame);
}
