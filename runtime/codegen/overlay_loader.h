// Overlay code that was compiled after the program itself: libraries beside the program, loaded
// when guest code reaches an address that they cover. Dispatch and the interpreter ask here first.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Native overlay calls in progress that must end as a whole.
extern int g_call_unit_depth;

// Set while a native overlay function runs; called before a store, it hands over the guest cycles
// that the function has not charged yet.
extern void (*g_overlay_flush_pending_cycles)(uint32_t address, uint32_t value);

// 1 when a library's function ran; cpu->pc then holds the next address.
int overlay_loader_dispatch(CPUState* cpu, uint32_t pc);

// The same for a call from the interpreter, run to its return.
int overlay_loader_call_native(CPUState* cpu, uint32_t target);
int overlay_loader_is_candidate(uint32_t physical);

// A generated overlay function was entered at an address that it cannot resume at.
CPUState* psx_native_bad_entry(CPUState* cpu, uint32_t function, uint32_t pc);

// Code in RAM changes: the function that is running, any watched page, all of RAM.
void overlay_loader_active_write_check(uint32_t physical, uint32_t width);
void overlay_loader_note_code_write(void);
void overlay_loader_resync_validation_after_restore(void);

// The CRC-32 of the code that a library was last chosen by; 0: none yet.
uint32_t overlay_loader_last_crc(void);

// Before a longjmp leaves native overlay functions: to the exception frame of this epoch, to the
// scheduler. The last one answers 1 when a thread switch must wait for the function's end.
void overlay_loader_shadow_escape_fixup(uint64_t epoch);
void overlay_loader_shadow_scheduler_escape_fixup(void);
int overlay_loader_shadow_native_thread_switch_bail(void);
int psx_overlay_shadow_diff_active(void);

// While frozen, no library is loaded.
void overlay_loader_set_load_freeze(int frozen);
int overlay_loader_load_frozen(void);
void overlay_loader_clear_lazy_miss(void);
void overlay_loader_rescan(void);
int overlay_loader_registered_count(void);

void overlay_loader_native_nesting(int* depth, uint32_t* running);
void overlay_loader_set_native_nesting(int depth, uint32_t running);

PSX_C_END
