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
