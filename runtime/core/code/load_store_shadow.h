// Checks compiled guest code against the interpreter: records the loads and stores of a compiled
// run, then replays the same code interpreted on a copy of the CPU. The replay's loads are answered
// from the record, and its stores are compared with it, so it changes nothing. The first difference
// stays as a report. Three users share the one record, never two at once: the check of whole
// compiled calls, the check of single blocks (both started by the debug server, in programs whose
// generated code reports its blocks), and the loader of native overlay libraries, which replays
// itself. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/time/fast_path_gates.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- What the memory bus reports (its mode is g_ls_mode, core/time/fast_path_gates.h) ----

extern int g_ls_suppress_record;  // a count; above 0 nothing is recorded

// While recording: called with the value that was read, or before the value is written.
// While replaying: called instead of the access; the read answers with the recorded value.
uint32_t ls_read_hook(uint32_t address, uint32_t width, uint32_t value);
void ls_write_hook(uint32_t address, uint32_t width, uint32_t value);

// A store that a replay cannot reproduce.
void ls_shadow_record_unreplayable(uint32_t address, uint32_t value);
void ls_note_exception_entry(void);

// Generated code may call this where a block begins; ordinary translations don't.
void ls_at_leader(uint32_t block_pc, CPUState* cpu);

// ---- Compiled calls ----

extern int g_ls_checks_calls;  // whoever enters compiled code calls the next two around it

void ls_func_enter(uint32_t entry, const CPUState* cpu);
void ls_func_exit(uint32_t entry, const CPUState* cpu, int ran_compiled);

// ---- Windows: guest frames in which the checks work; an end of 0 is off ----

void ls_func_set_window(uint32_t first_frame, uint32_t last_frame);
void ls_func_set_record_only(int on);
void ls_set_window(uint32_t first_frame, uint32_t last_frame);  // blocks
void ls_set_record_only(int on);

// One JSON object; returns its length.
int ls_get_func_json(char* text, int size);
int ls_get_diverge_json(char* text, int size);

// ---- Native overlay calls ----

// How the record and a replay differ first.
enum { LS_SAME = 0, LS_LOAD_ADDRESS = 1, LS_STORE_ADDRESS = 2, LS_STORE_VALUE = 3 };

// Each returns 0 when it refuses or when the result cannot be relied on. Null pointers are skipped.
int ls_shadow_record_begin(void);
int ls_shadow_record_end(uint32_t* accesses, uint32_t* exception_seen);
int ls_shadow_replay_begin(void);
int ls_shadow_replay_end(uint32_t* replayed, uint32_t* difference, uint32_t* pc, uint32_t* address,
                         uint32_t* expected, uint32_t* actual);
void ls_shadow_abort(void);

PSX_C_END
