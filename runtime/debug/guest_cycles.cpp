#include "debug/guest_cycles.h"

#include "codegen/overlay_diagnostics.h"
#include "core/code/ram_dispatch.h"
#include "core/code/run_records.h"
#include "core/cpu/exceptions.h"
#include "core/time/cycles.h"
#include "core/time/frame_count.h"
#include "debug/hooks.h"
#include "debug/report_file.h"
#include "guest/dispatch_state.h"
#include "support/c_results.h"
#include "support/environment.h"
#include "support/large_pages.h"

namespace {

using ULL = unsigned long long;

alignas(LARGE_PAGE) GuestCycleRing s_ring;

void take_sample(uint64_t cycle, uint32_t periods) {
    s_ring.add({.cycle = cycle,
                .frame = uint32_t(s_frame_count),
                .block = g_psx_last_block,
                .function = g_psx_last_fn_entry,
                .ra = debug_cpu_ptr ? debug_cpu_ptr->gpr[GPR_RA] : 0,
                .native = overlay_loader_native_inprogress(),
                .dispatched = g_debug_current_func_addr,
                .weight = periods,
                .phase = uint8_t(psx_exec_phase()),
                .in_exception = uint8_t(psx_get_in_exception() != 0)});
}

}  // namespace

void guest_cycle_profile_install() {
    psx_cycle_sample_period = environment_word("PSX_GCP_PERIOD", GUEST_CYCLE_PERIOD);
    psx_cycle_sample_hook = take_sample;
    keep_in_large_pages(s_ring);
}

uint32_t guest_cycle_profile_period() {
    return psx_cycle_sample_period;
}

const GuestCycleRing& guest_cycle_profile_get() {
    return s_ring;
}

int guest_cycle_profile_write_csv(const char* path, uint32_t first_frame, uint32_t last_frame,
                                  uint64_t* rows, uint64_t* weight) {
    ReportFile file(path);
    uint64_t row_count = 0, weight_sum = 0;
    file.text("seq,cycle,frame,weight,phase,flags,block,fn,ra,native,disp\n");
    for (uint64_t i = s_ring.oldest(); i < s_ring.total(); i++) {
        const GuestCycleSample& sample = s_ring[i];
        if (sample.frame < first_frame || sample.frame > last_frame) {
            continue;
        }
        file.format("%llu,%llu,%u,%u,%u,%u,%08X,%08X,%08X,%08X,%08X\n", ULL(i), ULL(sample.cycle),
                    sample.frame, sample.weight, sample.phase, sample.in_exception, sample.block,
                    sample.function, sample.ra, sample.native, sample.dispatched);
        row_count++;
        weight_sum += sample.weight;
    }
    set_result(rows, row_count);
    set_result(weight, weight_sum);
    return file.save();
}
