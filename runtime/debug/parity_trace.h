// What the parity and device traces of debug/hooks.h have recorded, for comparing two runs or two
// machines: call by call, and interrupt by interrupt. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

enum { PARITY_WATCHED_WORDS = 6 };

// The last store to a watched word.
struct ParityWrite {
    uint64_t cycle;
    uint32_t pc;  // of the storing instruction
    uint32_t frame, thread;
};

struct ParityTraceEntry {
    uint64_t cycle;
    uint32_t frame;
    uint32_t kind;  // PARITY_...
    uint32_t thread;
    uint32_t pc, ra, sp;
    uint32_t thread_words[2];  // of the traced thread's block
    uint32_t target;
    uint32_t watched[PARITY_WATCHED_WORDS];  // their values
    ParityWrite writes[PARITY_WATCHED_WORDS];
};
using ParityTraceRing = RecordRing<ParityTraceEntry, 131072>;

// A load of a watched word.
struct ParityRead {
    uint64_t cycle;
    uint32_t frame;
    uint32_t pc;  // of the newest function entry or thread switch before it
    uint32_t address, value;
    ParityWrite last_write;
};
using ParityReadRing = RecordRing<ParityRead, 131072>;

void parity_trace_reset();  // forgets the records and goes on; the settings stay
int parity_trace_is_frozen();
const ParityTraceRing& parity_trace_get();
const ParityReadRing& parity_trace_reads_get();
const char* parity_kind_str(uint32_t kind);

// ---- Interrupt requests, in the order in which the devices made them ----

struct DeviceTraceEntry {
    uint64_t cycle;
    uint32_t frame;
    uint32_t line;   // IRQ_...
    uint32_t value;  // who asked

    void list_fields(uint64_t number, JsonObject& to) const;
};
using DeviceTraceRing = RecordRing<DeviceTraceEntry, 1 << 20>;

void device_trace_reset();
int device_trace_is_armed();
const DeviceTraceRing& device_trace_get();
const char* device_source_str(uint32_t line);
