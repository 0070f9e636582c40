#include "debug/phase_sampler.h"

#include <chrono>
#include <thread>

#include "codegen/overlay_diagnostics.h"
#include "core/code/ram_dispatch.h"
#include "core/cpu/exceptions.h"
#include "debug/hooks.h"

namespace {

constexpr int SECONDS_KEPT = 64, PROBES = 16;

struct HotTable {
    HotAddress slots[HOT_ADDRESSES];
    uint64_t missed;

    void count(uint32_t address) {
        if (!address) {
            return;
        }
        const uint32_t first = address / 4 * 2481;
        for (uint32_t probe = 0; probe < PROBES; probe++) {
            HotAddress& slot = slots[(first + probe) % HOT_ADDRESSES];
            if (slot.address == 0 || slot.address == address) {
                slot.address = address;
                slot.samples++;
                return;
            }
        }
        missed++;
    }
};

struct {
    struct {
        int64_t second;
        PhaseSamples samples;
    } buckets[SECONDS_KEPT];
    PhaseSamples total;
    HotTable hot[2];  // by PhaseCode
} s;

int64_t this_second() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::seconds>(now).count();
}

void count(PhaseSamples& samples, int phase, bool in_exception) {
    samples.all++;
    samples.interpreter += phase == EXEC_PHASE_INTERPRETER;
    samples.library += phase == EXEC_PHASE_LIBRARY;
    samples.compiled += phase == EXEC_PHASE_COMPILED;
    samples.gpu += phase == EXEC_PHASE_GPU;
    samples.in_exception += in_exception;
}

void take_sample() {
    const int64_t second = this_second();
    auto& bucket = s.buckets[second % SECONDS_KEPT];
    if (bucket.second != second) {
        bucket = {second, {}};
    }
    const int phase = psx_exec_phase();
    const bool in_exception = psx_get_in_exception() != 0;
    count(bucket.samples, phase, in_exception);
    count(s.total, phase, in_exception);
    if (phase == EXEC_PHASE_LIBRARY) {
        s.hot[int(PhaseCode::LIBRARY)].count(overlay_loader_native_inprogress());
    } else if (phase == EXEC_PHASE_COMPILED) {
        s.hot[int(PhaseCode::COMPILED)].count(g_psx_last_fn_entry);
    }
}

}  // namespace

void phase_sampler_start() {
    std::thread([] {
        while (g_debug_server_running) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            take_sample();
        }
    }).detach();
}

PhaseSamples phase_samples(int seconds) {
    PhaseSamples sum = {};
    const int64_t now = this_second();
    for (int64_t second = now - seconds; second < now; second++) {
        if (const auto& bucket = s.buckets[second % SECONDS_KEPT]; bucket.second == second) {
            sum.all += bucket.samples.all;
            sum.interpreter += bucket.samples.interpreter;
            sum.library += bucket.samples.library;
            sum.compiled += bucket.samples.compiled;
            sum.gpu += bucket.samples.gpu;
            sum.in_exception += bucket.samples.in_exception;
        }
    }
    return sum;
}

PhaseSamples phase_samples_total() {
    return s.total;
}

const HotAddress* phase_hot_addresses(PhaseCode code, uint64_t* missed) {
    *missed = s.hot[int(code)].missed;
    return s.hot[int(code)].slots;
}
