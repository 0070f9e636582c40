// Sees every address that the dispatch loop runs. It feeds the per-dispatch hooks of mods and text
// translation, keeps short rings of recent dispatches for reports, notices the moment at which the
// game's own code starts, and traces chosen functions. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/time/cycles.h"
#include "frontend/hooks.h"
#include "guest/cpu_state.h"
#include "mods/hooks.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Top of every iteration of the dispatch loop.
void fntrace_record(CPUState* cpu, uint32_t pc);

// What traces stamp their records with, and how they read guest words (`context` is the CPUState).
uint32_t parity_host_frame(void);
uint64_t parity_host_cycle(void);
uint32_t parity_rw_cb(void* context, uint32_t address);

// --- Has the game's own code started? ---

void fntrace_set_game_range(uint32_t start_address);  // also "not started yet"
int fntrace_is_game_started(void);
void fntrace_restore_game_started(int started);  // from a save state
void fntrace_maybe_mark_game_started(CPUState* cpu, uint32_t pc);
void fntrace_mark_game_started(CPUState* cpu, uint32_t pc);  // without looking whether it has

// --- Function-entry trace: core/code/function_records.h has what it kept ---

#define FNTRACE_ALL 0xFFFFFFFFu
void fntrace_arm(uint32_t address);  // FNTRACE_ALL: every entry; 0: nothing any more; at most 32
void fntrace_arm_from_env(const char* variable);
void fntrace_arm_clear(void);
int fntrace_arm_count(void);
uint32_t fntrace_arm_get(int index);
void fntrace_clear(void);

// --- The newest dispatches ---

#define DISPATCH_TAIL_SIZE 128u

typedef struct DispatchRecord {
    uint64_t cycle;
    uint32_t pc, ra, sp;
} DispatchRecord;

extern DispatchRecord g_disp_tail[DISPATCH_TAIL_SIZE];
extern uint64_t g_disp_tail_seq;

// While set, neither the entry trace nor the interpreter's instruction log records. A dispatch into
// the first 64 bytes of memory sets it, so that the way there is kept.
extern uint32_t g_insn_log_frozen;

// So does the nth call of a native overlay function, while such calls are logged.
extern uint32_t g_insn_freeze_addr;  // physical; 0: none
extern uint32_t g_insn_freeze_nth;
extern uint32_t g_insn_freeze_count;  // calls so far

// --- Dispatches from game code to game code ---

extern uint32_t g_fntrace_last_sp;  // as the newest stack domain record has it
extern int g_fntrace_listens;       // for the game's start or for traced entries

static inline void fntrace_keep_tail(const CPUState* cpu, uint32_t pc) {
    const uint32_t ra = cpu->gpr[GPR_RA], sp = cpu->gpr[GPR_SP];
    DispatchRecord* record = &g_disp_tail[g_disp_tail_seq % DISPATCH_TAIL_SIZE];
    record->cycle = psx_cycle_count;
    record->pc = pc;
    record->ra = ra;
    record->sp = sp;
    g_disp_tail_seq++;
}

// The same as fntrace_record, for the thousands in each frame that concern nobody.
static inline void fntrace_record_in_game(CPUState* cpu, uint32_t pc) {
    const uint32_t other_stack = (cpu->gpr[GPR_SP] ^ g_fntrace_last_sp) >> 16;
    if (PSX_UNLIKELY(other_stack | (uint32_t)g_fntrace_listens | (uint32_t)g_text_xlate_active |
                     g_psx_mod_dispatch_hooks | g_parity_trace_armed)) {
        fntrace_record(cpu, pc);
    } else {
        fntrace_keep_tail(cpu, pc);
    }
}

PSX_C_END
