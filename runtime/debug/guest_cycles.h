// Where guest time goes: a sample of the guest's position every few thousand guest cycles, always
// on. PSX_GCP_PERIOD sets how many cycles; 0 switches it off. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/record_ring.h"

enum { GUEST_CYCLE_PERIOD = 4096 };

struct GuestCycleSample {
    uint64_t cycle;
    uint32_t frame;
    uint32_t block;     // where the last interpreted run began
    uint32_t function;  // compiled function entered last
    uint32_t ra;
    uint32_t native;      // function of a native overlay library that runs; 0: none
    uint32_t dispatched;  // what the dispatch loop entered last
    uint32_t weight;      // periods that it stands for
    uint8_t phase;        // EXEC_PHASE_...
    uint8_t in_exception;
};
using GuestCycleRing = RecordRing<GuestCycleSample, 524288>;

void guest_cycle_profile_install();  // when the CPU is there

uint32_t guest_cycle_profile_period();
const GuestCycleRing& guest_cycle_profile_get();

// The samples of these frames as a table for spreadsheets. 0 when the file cannot be written.
// `rows` and `weight` (their sum of weights) may be null.
int guest_cycle_profile_write_csv(const char* path, uint32_t first_frame, uint32_t last_frame,
                                  uint64_t* rows, uint64_t* weight);

// ---- Who runs the guest ----
//
// Looked up a hundred times a second: compiled code, native overlay libraries,
// the interpreter, or the GPU at its drawing. A thread of its own looks; it takes no locks, so a
// reader may be a sample behind.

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
