// The trapping instructions of guest code. SYSCALL serves critical sections and thread changes here
// and hands everything else to the guest's handlers, as do BREAK and what is no instruction.
// Overflow and misaligned accesses of the kernel end the program with a report. Emulation thread
// only. Generated C code includes this file.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// 0: go on with the next instruction. 1: control moved, return to the dispatch loop. cpu->pc holds
// the address of the SYSCALL, except for the constant calls 1 and 2.
int psx_syscall(CPUState* cpu, uint32_t code);

// Control moved, return to the dispatch loop. The kernel's own BREAK means that it cannot go on:
// the program ends with a report on the exception that nobody handled.
void psx_break(CPUState* cpu, uint32_t code, uint32_t pc);

// Raises an exception of the game's code, which its handlers may know. 0: the code isn't the
// game's, or there is no kernel to ask them.
int psx_raise_in_game(CPUState* cpu, uint32_t exception, uint32_t pc);

__attribute__((noreturn)) void psx_arith_overflow(CPUState* cpu);
__attribute__((noreturn)) void psx_unaligned_access(CPUState* cpu, uint32_t address, uint32_t pc);

// Writes the text to psx_crash.txt and ends the program with status 1.
__attribute__((noreturn)) void trap_crash(const char* message);

// ---- Calls that did not return where they should ----

void psx_bail_record(uint32_t site_ra, uint32_t site_sp, uint32_t wild_pc, uint32_t guest_sp);

// The most frequent one; each pointer may be null.
void psx_bail_ledger_top(uint32_t* site_ra, uint32_t* wild_pc, uint32_t* site_sp,
                         uint32_t* guest_sp, uint64_t* count, uint32_t* distinct);

typedef struct BailFirst {
    uint32_t latched;
    uint32_t site_ra, wild_pc, site_sp, guest_sp, frame, in_exception;
} BailFirst;
extern BailFirst g_bail_first;

// Remembers the first time that ra becomes 1.
void psx_ra_tripwire(const CPUState* cpu, uint32_t previous_ra, uint32_t pc, uint32_t site);

typedef struct RaTripwire {
    uint32_t latched;
    uint32_t site, pc, previous_ra, frame, in_exception, sp;
} RaTripwire;
extern RaTripwire g_ra_tripwire;

PSX_C_END
