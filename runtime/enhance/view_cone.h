// Games that drop objects outside a cone in front of the camera: on a wide picture the cone is
// wider to both sides, and what was seen stays a little longer, so that nothing flickers at its
// edge. Asked by core/code/interpreter_sites.cpp; emulation thread only.
#pragma once

#include <cstdint>

#include "core/cpu/mips_instruction.h"
#include "guest/cpu_state.h"

void view_cone_begin();  // with another game
bool view_cone_has_sites();

// For a comparison with which the game decides: 1 drops the object. `result` is the game's own
// answer, and the one for comparisons that are no such site.
uint32_t view_cone_result(const CPUState* cpu, Instruction in, uint32_t result);

// How often a site asked, and why the object stayed or went.
struct ViewConeCounts {
    uint64_t calls;
    uint64_t narrow;  // the picture was no wider than the console's
    uint64_t kept_by_game;
    uint64_t kept, kept_by_guard;  // in the wider cone, and beside it, where it still is drawn
    uint64_t kept_longer;          // was seen a moment ago
    uint64_t outside, crowded;     // dropped
};
const ViewConeCounts* view_cone_counts(uint32_t pc);  // null: no such site

// Of all sites, and how full the game's queues were at most.
struct ViewConeTotals : ViewConeCounts {
    uint32_t fullest_queues[3];
};
ViewConeTotals view_cone_totals();

// The same for native code, which knows the object and its direction from the camera.
extern "C" uint32_t psx_ws_aspect_cone_result(uint32_t pc, uint32_t result, uint32_t object,
                                              int32_t x, int32_t z, int32_t y);
