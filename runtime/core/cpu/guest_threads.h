// The guest's threads, as the kernel keeps them in RAM, and switching between them. A switch saves
// the registers into the thread's control block and loads those of the other one, at which the
// dispatch loop goes on, or switches to another host fiber. Emulation thread only.
#pragma once

#include <stddef.h>

#include <cstdint>

#include "guest/cpu_state.h"
#include "support/json_values.h"
#include "support/record_ring.h"

#define TCB_BYTES 0xC0u
#define TCB_STATUS_USED 0x4000u
#define TCB_STATUS_FREE 0x1000u

// Offsets of the words of a thread control block.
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
uint32_t psx_peek_current_tcb();                      // the same without a guest access
void psx_sched_set_current_tcb(CPUState* cpu, uint32_t tcb);
int psx_tcb_is_valid(const CPUState* cpu, uint32_t tcb);
uint32_t psx_tcb_state(const CPUState* cpu, uint32_t tcb);  // its status; 0 when it is none

// Register r26 belongs to the kernel: it is not saved, and holds the resume address after a
// restore, which is also the result.
void psx_save_context_to_tcb(CPUState* cpu, uint32_t tcb, uint32_t resume_pc);
uint32_t psx_restore_context_from_tcb(CPUState* cpu, uint32_t tcb);

// Restores the context and sets cpu->pc. A thread that has no address to go on at ends the program.
void psx_go_on_in_thread(CPUState* cpu, uint32_t tcb);

int psx_is_dispatchable(uint32_t pc);

// ChangeThread outside an interrupt handler. On fibers a switch may return much later, or never.
enum {
    THREAD_SWITCH_INLINE = 0,  // the caller goes on
    THREAD_SWITCH_LEAVE = 1,   // back to the dispatch loop
    THREAD_SWITCH_REFUSED = 2  // no such thread
};
int psx_sched_change_thread(CPUState* cpu, uint32_t target);

// 1: guest threads share the host stack; 0: each runs on a fiber of its own (PSX_HLE_SCHEDULER=0).
int psx_hle_scheduler_enabled();
void psx_hle_scheduler_set_default(int on);  // before the first question

// The scheduler's loop runs again after a long jump: no host stack of any thread is of use.
void guest_threads_abandon_fibers();

struct ThreadContextRecord {
    uint32_t frame;
    uint8_t kind;  // 0: saved, 1: restored
    uint32_t tcb, resume_pc, sp, ra, sr, epc;

    void list_fields(uint64_t number, JsonObject& to) const;
};
extern RecordRing<ThreadContextRecord, 256> g_thread_ctx_ring;

// ---- Host stacks --------------------------------------------------------------------------------

// Cooperative host fibers: functions with a stack of their own, of which one runs at a time. The
// scheduler can run each guest thread on one.
typedef struct PsxFiber PsxFiber;

// Makes the calling thread the first fiber, once.
PsxFiber* psx_fiber_convert_thread(void);
PsxFiber* psx_fiber_current(void);  // null before the conversion

// `entry` must not return. Null without memory. The stack has at least 128 KiB.
PsxFiber* psx_fiber_create(size_t stack_bytes, void (*entry)(void*), void* argument);
void psx_fiber_switch(PsxFiber* target);
void psx_fiber_destroy(PsxFiber* fiber);  // not the current one

// A long jump has left the current fiber for a frame on this one's stack.
void psx_fiber_landed_on(PsxFiber* fiber);
