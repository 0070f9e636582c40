// What the parity trace of debug/hooks.h has recorded, for comparing two runs or two machines call
// by call. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

enum { PARITY_WATCHED_WORDS = 6, PARITY_RECORDS_KEPT = 131072 };

// The last store to a watched word.
typedef struct ParityWrite {
    uint64_t cycle;
    uint32_t pc;  // of the storing instruction
    uint32_t frame, thread;
} ParityWrite;

typedef struct ParityTraceEntry {
    uint64_t sequence, cycle;
    uint32_t frame;
    uint32_t kind;  // PARITY_...
    uint32_t thread;
    uint32_t pc, ra, sp;
    uint32_t thread_words[2];  // of the traced thread's block
    uint32_t target;
    uint32_t watched[PARITY_WATCHED_WORDS];  // their values
    ParityWrite writes[PARITY_WATCHED_WORDS];
} ParityTraceEntry;

// A load of a watched word.
typedef struct ParityRead {
    uint64_t sequence, cycle;
    uint32_t frame;
    uint32_t pc;  // of the newest function entry or thread switch before it
    uint32_t address, value;
    ParityWrite last_write;
} ParityRead;

PSX_C_BEGIN

void parity_trace_reset(void);  // forgets the records and goes on; the settings stay
int parity_trace_is_frozen(void);
uint64_t parity_trace_total(void);
uint32_t parity_trace_get(ParityTraceEntry* entries, uint32_t max);  // the newest, oldest first
uint64_t parity_trace_reads_total(void);
uint32_t parity_trace_reads_get(ParityRead* reads, uint32_t max);  // the newest, oldest first
const char* parity_kind_str(uint32_t kind);

PSX_C_END
