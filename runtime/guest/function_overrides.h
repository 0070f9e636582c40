// Host functions that take the place of guest functions. The dispatch loop and calls from
// interpreted code ask for them through one hook, which is there only while there are any. Mods add
// theirs for a session. Emulation thread only.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "guest/cpu_state.h"

#define FUNC_OVERRIDES 128
#define FUNC_OVERRIDE_GUARDS 4  // words

// Works on the guest's registers like the function it replaces. 0: declined, the guest code runs.
typedef int (*FuncOverride)(CPUState* cpu);
typedef int (*FuncOverrideWrapper)(CPUState* cpu, FuncOverride function, void* context);

enum {
    FUNC_OVERRIDE_ADDED = 0,
    FUNC_OVERRIDE_FULL = 1,
    FUNC_OVERRIDE_BAD_ARGUMENT = 2,
    FUNC_OVERRIDE_EXISTS = 3
};

// `name` may be null. `cycles` are charged for each handled call; at most 0: none. With guards the
// override acts only while the function begins with these words.
int func_override_add(const char* name, uint32_t address, FuncOverride function, int cycles);
int func_override_add_guarded(const char* name, uint32_t address, FuncOverride function,
                              const uint32_t* guards, int guard_count, int cycles);

// The same for mod packages. The second form calls the wrapper with the function.
int func_override_add_package(const char* name, uint32_t address, FuncOverride function,
                              const uint32_t* guards, int guard_count, int cycles);
int func_override_add_package_scoped(const char* name, uint32_t address, FuncOverride function,
                                     const uint32_t* guards, int guard_count, int cycles,
                                     FuncOverrideWrapper wrapper, void* context);
int func_override_reset_package_armed(void);  // removes them all; returns how many

void func_override_install(void);  // after adding: sets the hook, or clears it when there are none

int func_override_is_at(uint32_t address);  // whether there is one, whatever its guards say

// --- From inside an override ---

void func_override_call_original(CPUState* cpu);  // the replaced function, once
void func_override_guest_call(CPUState* cpu, uint32_t address, uint32_t return_pc);
int func_override_active(void);

// Physical addresses; whoever leaves guest code by a long jump keeps and restores them.
typedef struct FuncOverrideNesting {
    uint32_t active;    // whose function runs now; 0: none
    uint32_t original;  // whose guest code runs in its place; 0: none
    uint32_t ra, sp;    // with which it was called: with others it is called anew
} FuncOverrideNesting;
extern FuncOverrideNesting g_func_override_nesting;

// --- What reports read ---

typedef struct FuncOverrideInfo {
    const char* name;
    uint32_t address;  // physical
    uint64_t hits;
    uint64_t misses;  // calls with other code in RAM
    int guard_count;
    int cycles;
} FuncOverrideInfo;

int func_override_count(void);
int func_override_get(int index, FuncOverrideInfo* info);  // 0: no such override

// The same, each part to its own place; null ones are skipped.
int func_override_get_ex(int index, char* name, size_t name_size, uint32_t* address, uint64_t* hits,
                         uint64_t* misses, int* guard_count, int* cycles);
