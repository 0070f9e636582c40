// What the generated units know about the game's code: which guest addresses have a host function,
// and running it while RAM still holds the code that it was made from. The main executable has one
// function for an address; overlay images take turns at the same addresses and have one for each
// image. The functions live in the generated units (guest/main_exe_lookup.h and
// guest/overlay_lookup.h hold their text), in programs without a game in
// cmake/no_game_units.cpp. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

typedef void (*PsxGuestFunction)(CPUState* cpu);

// ---- Main executable ----

// Whether the address lies in the pages of the executable's text, in any segment.
int psx_game_address_in_text(uint32_t address);

// Whether compiled code starts exactly at this address: a function or a point at which one resumes.
int psx_game_is_function_entry(uint32_t address);

// The same, and RAM still holds the code that it was made from. Both forms answer alike.
int psx_game_text_native_ok(uint32_t address);
int psx_game_text_native_ok_full(uint32_t address);

// Runs the compiled code at the address. 0: there is none that fits, and nothing was changed.
int psx_dispatch_game_compiled(CPUState* cpu, uint32_t address);

// The same, and goes on with the code that follows, function after function, while it is compiled
// code of the executable, too, and concerns nobody else. `return_pc` is where a call is awaited.
int psx_run_game_compiled(CPUState* cpu, uint32_t address, uint32_t return_pc);

// ---- Overlays ----

// Runs the translation that matches the code in RAM; 0 when none does.
int psx_overlay_dispatch(CPUState* cpu, uint32_t address);

// Whether psx_overlay_dispatch would run something.
int psx_overlay_static_can_dispatch(uint32_t address);

int psx_overlay_static_entry_count(void);

// One dispatchable address; null pointers are skipped. 0 when there is no such entry.
int psx_overlay_static_entry_stats(int index, uint32_t* address, uint32_t* variants,
                                   uint64_t* hits);

// Counters since the process started; null pointers are skipped.
void psx_overlay_static_get_stats(uint64_t* checks, uint64_t* hits, uint64_t* variant_misses,
                                  uint64_t* address_misses);

PSX_C_END
