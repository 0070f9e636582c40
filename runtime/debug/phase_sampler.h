// Who runs the guest, looked up a hundred times a second: compiled code, native overlay libraries,
// the interpreter, or the GPU at its drawing. A thread of its own looks; it takes no locks, so a
// reader may be a sample behind.
#pragma once

#include <cstdint>

struct PhaseSamples {
    uint32_t all, interpreter, library, compiled, gpu, in_exception;
};

enum class PhaseCode { LIBRARY, COMPILED };

struct HotAddress {
    uint32_t address;
    uint64_t samples;
};
inline constexpr int HOT_ADDRESSES = 4096;

void phase_sampler_start();

PhaseSamples phase_samples(int seconds);  // of the last full seconds, at most 62
PhaseSamples phase_samples_total();

// Functions that were found running; free places have address 0. `missed` counts samples that found
// no place.
const HotAddress* phase_hot_addresses(PhaseCode code, uint64_t* missed);
