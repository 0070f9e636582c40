// The program's main loop. It takes the guest's current thread from the kernel's tables in guest
// RAM, loads its context and dispatches it. Whoever must abandon running guest code (a state load,
// the way back to the lobby) escapes to the loop, which decides what runs next. Emulation thread
// only.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"
#include "support/record_ring.h"

// Runs the guest until the game is left.
void psx_scheduler_run(CPUState* cpu);

enum {
    SCHED_RUN_THREAD = 0,
    SCHED_SWITCH = 1,     // run whatever thread is current now
    SCHED_RESUME_AT = 2,  // go on at a recorded address with the registers as they are
    SCHED_END = 3,
    SCHED_LOBBY = 4,
    SCHED_FATAL = 5
};

// Leaves all running guest code for the loop. Only while `psx_scheduler_run` runs.
__attribute__((noreturn)) void psx_scheduler_escape(uint32_t code, uint32_t resume_pc);

// The guest has changed from one thread to another. When that one's code returns, `from` goes on,
// once.
void psx_scheduler_note_switch(const CPUState* cpu, uint32_t from, uint32_t to);

// Goes on at `pc` with the CPU as a state load left it.
__attribute__((noreturn)) void psx_scheduler_resume_at(uint32_t pc);

// While the loop runs the request does not return.
void psx_request_return_to_lobby();
int psx_return_to_lobby_requested();
void psx_clear_return_to_lobby();

// ---- What reports read ----

struct SchedEscapeRecord {
    uint32_t frame;
    uint32_t kind;  // 1: thread switch
    uint32_t current_tcb, target_tcb;
    uint32_t escape_pc, pc, ra, sp;
};
extern RecordRing<SchedEscapeRecord, 256> g_sched_escape_ring;
