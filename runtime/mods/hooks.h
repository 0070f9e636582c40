// Where guest code meets mods: the CPU core and the dispatch loop call these at the points that
// their names tell, and only while the counter for that kind of hook is not 0. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// How many hooks of each kind are armed; hot paths test these before they call anything below.
extern uint32_t g_psx_mod_dispatch_hooks;
extern uint32_t g_psx_mod_function_entry_hooks;
extern uint32_t g_psx_mod_named_functions;  // these, and replacements of functions
extern uint32_t g_psx_mod_guest_functions;
extern uint32_t g_psx_mod_instruction_hooks;

// Every dispatched guest address; applies the plan's changes to the executable at its entry.
void mod_runtime_on_dispatch(uint32_t pc);

// Runs a plugin in place of guest code at this address: 1 when one ran; cpu->pc then holds the
// return address.
int psx_mod_dispatch_guest_function(CPUState* cpu, uint32_t pc);

// A guest function is entered: 1 when a hook ended it; cpu->pc then holds the continuation.
int psx_mod_function_entry(CPUState* cpu, uint32_t pc);

// A host replacement of a guest function: 1 when it ran; cpu->pc then holds the continuation.
int psx_mod_try_function_replacement(CPUState* cpu, uint32_t pc);

// Both of these. The look-up of translated functions remembers which ones nobody names and asks no
// more about them until `g_text_code_gen` (core/code/code_coherence.h) moves.
int psx_mod_names_function(uint32_t pc);
int psx_mod_enter_named_function(CPUState* cpu, uint32_t pc);
static inline int psx_mod_enter_function(CPUState* cpu, uint32_t pc) {
    return g_psx_mod_named_functions && psx_mod_enter_named_function(cpu, pc);
}

// 1 while a hook, an override or a replacement runs; no state is saved or loaded then.
int psx_mod_function_entry_active(void);

// Before an interpreted instruction, and for the address of an interpreted load or store.
void psx_mod_instruction(CPUState* cpu, uint32_t pc, uint32_t word);
uint32_t psx_mod_memory_address(const CPUState* cpu, uint32_t pc, uint32_t word, uint32_t address);

// What a hook in progress remembers. Saved around exceptions and other guest code that runs in
// between; restoring a zeroed record forgets the hook.
typedef struct PsxModEntryContext {
    int32_t hook_depth;
    int32_t replacement_depth;
    const void* plugin;
    CPUState* cpu;
    int32_t finish_requested;
} PsxModEntryContext;

void mod_runtime_function_entry_context_save(PsxModEntryContext* context);
void mod_runtime_function_entry_context_restore(const PsxModEntryContext* context);

// Once per guest frame, before the VBlank interrupt is raised.
void mod_runtime_on_vblank(void);

// 1 while plugin code runs that may only watch the game; everything that would change it refuses.
int psx_mod_host_output_scope(void);

// An option of an installed mod as the player has it: 1, or 0 for one that there is not.
int psx_mod_option_value(const char* package, const char* feature, const char* option, char* value,
                         uint32_t capacity);

PSX_C_END
