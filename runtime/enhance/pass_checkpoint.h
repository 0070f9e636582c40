// What the console is like before an extra render pass, and how it becomes so again. Private to
// the passes; emulation thread only.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"

// Null, or what there was no memory for. With `again` nothing but the renderer's side has moved
// since the last one, which then still holds for the rest.
const char* pass_checkpoint_save(const CPUState& cpu, bool again);
void pass_checkpoint_restore(CPUState& cpu);

// A number for everything that a pass must leave alone.
uint64_t pass_state_hash(const CPUState& cpu);

// Whether the host's own nesting is as it was saved, after guest code has returned.
bool pass_nesting_is_balanced();

// What a long jump has left open, in words. Returns the number of differences.
int pass_describe_nesting(char* text, int size);
