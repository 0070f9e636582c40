// The geometry coprocessor: the 64 registers in `CPUState` and the 22 commands that transform,
// light and sort the game's vertices. Generated code, the interpreter and native overlays call it
// on the emulation thread.
//
// The register words are canonical at all times: each holds what MFC2 or CFC2 returns. Generated
// code may therefore access the registers that fill their word (data 0, 2, 4, 6, 20 to 27;
// control all but 4, 12, 20, 26, 27, 29, 30, 31) directly, and calls the functions below for the
// others.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Runs a COP2 command word and makes the coprocessor busy for the command's time. A word that names
// no command does nothing.
void gte_execute(CPUState* cpu, uint32_t command);

// The same without the time.
void psx_hle_gte_execute(CPUState* cpu, uint32_t command);

// MFC2 and CFC2; 0 for an index above 31.
uint32_t gte_read_data(const CPUState* cpu, uint32_t index);
uint32_t gte_read_ctrl(const CPUState* cpu, uint32_t index);

// MTC2 and CTC2, with their side effects: screen FIFO, packed colours, leading-bit count, summary.
void gte_write_data(CPUState* cpu, uint32_t index, uint32_t value);
void gte_write_ctrl(CPUState* cpu, uint32_t index, uint32_t value);

// Vertices that the game has projected since the start; runs over. Render passes and replays leave
// no trace in it.
extern uint32_t g_gte_vertices;

// For reports: words that named no command, and how many commands ran, which is 0 because nobody
// counts them.
extern uint64_t g_gte_unknown_commands;
uint64_t gte_get_exec_count(void);

// Makes all words canonical after they came from outside, from a state file for example.
void gte_canonicalize_cpu_state(CPUState* cpu);

PSX_C_END
