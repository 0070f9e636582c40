// The program's main loop. It takes the guest's current thread from the kernel's tables in guest
// RAM, loads its context and dispatches it. Whoever must abandon running guest code (a thread
// switch, a state load, the way back to the lobby) escapes to the loop, which decides what runs
// next. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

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
__attribute__((noreturn)) void psx_scheduler_escape(uint32_t code, uint32_t target_tcb,
                                                    uint32_t resume_pc);

// Goes on at `pc` with the CPU as a state load left it.
__attribute__((noreturn)) void psx_scheduler_resume_at(uint32_t pc);
int psx_scheduler_top_level_resume_active(void);
void psx_scheduler_top_level_resume_clear(void);

// While the loop runs the request does not return.
void psx_request_return_to_lobby(void);
int psx_return_to_lobby_requested(void);
void psx_clear_return_to_lobby(void);

// 1: guest threads share the host stack; 0: each runs on a fiber of its own (PSX_HLE_SCHEDULER=0).
int psx_hle_scheduler_enabled(void);
void psx_hle_scheduler_set_default(int on);  // before the first question

// ---- Guest threads ----

#define TCB_BYTES 0xC0u
#define TCB_STATUS_USED 0x4000u
#define TCB_STATUS_FREE 0x1000u

// Offsets of the words of a guest thread's control block.
enum {
    TCB_STATUS = 0x00,
    TCB_GPR = 0x08,  // r0 to r31
    TCB_PC = 0x88,
    TCB_HI = 0x8C,
    TCB_LO = 0x90,
    TCB_SR = 0x94,  // as an exception leaves it
    TCB_CAUSE = 0x98
};

uint32_t psx_sched_current_tcb(const CPUState* cpu);  // 0: none
void psx_sched_set_current_tcb(CPUState* cpu, uint32_t tcb);
int psx_tcb_is_valid(const CPUState* cpu, uint32_t tcb);
uint32_t psx_tcb_state(const CPUState* cpu, uint32_t tcb);  // its status; 0 when it is none

// Register r26 belongs to the kernel: it is neither saved nor restored.
void psx_save_context_to_tcb(CPUState* cpu, uint32_t tcb, uint32_t resume_pc);
void psx_sched_save_context(CPUState* cpu, uint32_t tcb, uint32_t resume_pc);
uint32_t psx_restore_context_from_tcb(CPUState* cpu, uint32_t tcb);  // returns the resume address

int psx_is_dispatchable(uint32_t pc);

// ChangeThread outside a handler. THREAD_SWITCH_REFUSED: the caller falls back.
enum { THREAD_SWITCH_INLINE = 0, THREAD_SWITCH_LEAVE = 1, THREAD_SWITCH_REFUSED = 2 };
int psx_sched_change_thread(CPUState* cpu, uint32_t target);

// ---- What reports read ----

typedef struct SchedEscapeRecord {
    uint32_t sequence, frame;
    uint32_t kind;  // 1: thread switch
    uint32_t current_tcb, target_tcb;
    uint32_t escape_pc, pc, ra, sp;
} SchedEscapeRecord;

typedef struct ThreadContextRecord {
    uint32_t sequence, frame;
    uint8_t kind;  // 0: saved, 1: restored
    uint32_t tcb, resume_pc, sp, ra, sr, epc;
} ThreadContextRecord;

#define SCHED_RING_SIZE 256u
extern SchedEscapeRecord g_sched_escape_ring[SCHED_RING_SIZE];
extern uint32_t g_sched_escape_seq;
extern ThreadContextRecord g_thread_ctx_ring[SCHED_RING_SIZE];
extern uint32_t g_thread_ctx_ring_seq;

PSX_C_END
