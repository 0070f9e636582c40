// Runs guest code in RAM. Every compiled form that still matches the bytes in RAM is tried first;
// what remains is interpreted, until compiled code matches again. The dispatch loop hands RAM
// addresses over here. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Runs the code at `target`. `return_pc` is where the caller's guest call is expected to come back,
// or 0. 1: done, cpu->pc holds the next address (0: none). 0: not code that can run here; nothing
// was changed.
int dirty_ram_dispatch(CPUState* cpu, uint32_t target, uint32_t return_pc);

// --- Who runs ---

enum {
    EXEC_PHASE_HOST = 0,
    EXEC_PHASE_INTERPRETER = 1,
    EXEC_PHASE_LIBRARY = 2,
    EXEC_PHASE_COMPILED = 3,
    EXEC_PHASE_GPU = 4
};

extern int g_dirty_interp_active;  // guest code is being interpreted
extern int g_exec_phase;
extern int g_mixed_depth;  // nesting of compiled code that interpreted code entered

int dirty_ram_interp_is_active(void);
static inline int psx_exec_phase(void) {
    return g_exec_phase;
}

// --- Interrupts while interpreting ---

// The places that check interrupts; the snapshot test of the interrupt code knows them by number.
enum {
    PUMP_NONE = 0,
    PUMP_TRANSFER = 1,    // at the target of a branch or jump
    PUMP_RETURN = 2,      // back at the address that the caller waits for
    PUMP_CLEAN_CODE = 3,  // where compiled code takes over
    PUMP_GUARD = 4,       // a run became too long
    PUMP_AFTER_CALL = 5,
    PUMP_LONG_RUN = 6,
    PUMP_SLICE = 7
};

extern uint32_t g_dirty_safe_resume_pc;  // where an interrupt taken now resumes; 0: not pumping
extern int g_cosim_dirty_pump_site;

// Takes a due interrupt at `pc`. 0: go on at pc; 1: the next address is another one, or a call is
// being unwound.
int dirty_ram_pump_boundary(CPUState* cpu, uint32_t pc, int site);

// After a state load.
void dirty_ram_irq_ambient_resync_after_restore(void);

// --- Calls from interpreted code ---

// A JAL, or a JALR that links r31 (`by_register`), has set r31 and run its delay slot. The callee
// runs compiled where it can. 1: control moved to cpu->pc; 0: the callee came back, go on at *next.
int interp_call(CPUState* cpu, uint32_t call_pc, uint32_t target, int by_register, uint32_t* next);

// --- Bounded spans of guest code, for render passes ---

enum {
    SPAN_OK = 0,
    SPAN_NO_PC = 1,
    SPAN_LEFT = 2,           // control left other than by a call from inside
    SPAN_CALL_BAIL = 3,      // a call did not come back
    SPAN_BUDGET = 4,         // too many instructions
    SPAN_REFUSED = 5,        // not runnable code
    SPAN_BAD_ARGUMENTS = 6,  // or a span is already running
    SPAN_WRONG_RETURN = 7
};

typedef struct DirtyRamSpanFailure {
    uint32_t reason;
    uint32_t pc;
    uint32_t start, end;
    uint32_t ra;
    uint32_t returned_pc;  // for SPAN_WRONG_RETURN
    uint64_t instructions;
} DirtyRamSpanFailure;

// Runs from `start` until control reaches `end`. 1 on success, else 0 with the failure recorded.
int dirty_ram_run_span(CPUState* cpu, uint32_t start, uint32_t end, uint64_t max_instructions);
void dirty_ram_span_last_failure(DirtyRamSpanFailure* out);

// Physical bounds of the running span; both 0 when none. For render-pass checkpoints.
void dirty_ram_span_get(uint32_t* lo, uint32_t* hi);
void dirty_ram_span_set(uint32_t lo, uint32_t hi);

// --- What reports read ---

extern uint64_t g_dirty_ram_blocks_run;       // interpreted runs ended
extern uint64_t g_dirty_ram_native_handoffs;  // of these, by compiled code taking over
extern uint64_t g_dirty_pump_max_gap_insns;   // most instructions between two interrupt checks
extern uint64_t g_dirty_pump_count;           // checks after long runs
extern uint64_t g_dirty_window_dispatches;
extern uint64_t g_dirty_ram_guard_yields;

// Where runs stopped at an instruction that the interpreter refuses, or became too long.
extern uint64_t g_dirty_ram_unsupported_midblock;
extern uint32_t g_dirty_ram_last_unsupported_entry;
extern uint32_t g_dirty_ram_last_unsupported_entry_ra;
extern uint32_t g_dirty_ram_last_unsupported_entry_sp;
extern uint32_t g_dirty_ram_last_unsupported_insns;
extern uint32_t g_dirty_ram_last_unsupported_pc;
extern uint32_t g_dirty_ram_last_unsupported_insn;
extern const char* g_dirty_ram_last_unsupported_reason;

// The interpreted run that began last.
typedef struct DirtyRamBlock {
    uint64_t sequence;
    uint32_t target, ra;
    uint32_t a[4], t[3];
    uint32_t sp, frame;
} DirtyRamBlock;

extern DirtyRamBlock g_dirty_ram_block_log;
extern uint64_t g_dirty_ram_block_log_seq;  // runs ever begun
extern uint32_t g_psx_last_block;           // the newest one's target

// The branch or jump that interpreted code took last.
typedef struct DirtyRamTransfer {
    uint64_t sequence;
    uint32_t pc, target;
    uint32_t a[4], ra, sp, frame;
} DirtyRamTransfer;

extern DirtyRamTransfer g_dirty_ram_flow_log;
extern uint64_t g_dirty_ram_flow_log_seq;  // ever taken

// Runs that ended without a next address, and the first of them.
extern uint64_t g_pczero_count;
extern int g_pczero_latched;
extern uint32_t g_pczero_addr;
extern uint32_t g_pczero_ra;
extern uint32_t g_pczero_in_exc;
extern uint32_t g_pczero_async_rfe;
extern uint32_t g_pczero_dirty_safe;

extern uint64_t g_sentinel_reach_dirty;

typedef struct DirtyRamPcEntry {
    uint32_t pc;  // physical; 0: free
    uint64_t dispatches;
    uint64_t instructions;
    uint64_t fresh_runs;   // not the continuation of an earlier run
    uint32_t overlay_crc;  // of the resident overlay at the last fresh run
    int overlay_known;
    uint32_t caller;  // its ra
} DirtyRamPcEntry;

#define DIRTY_RAM_PC_TABLE_SIZE 262144u

// Filled while the debug server runs; null before the first interpreted dispatch.
const DirtyRamPcEntry* dirty_ram_pc_table(void);

PSX_C_END
