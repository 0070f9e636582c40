// Games that drop objects outside a cone in front of the camera: on a wide picture the cone is
// wider to both sides, and what was seen stays a little longer, so that nothing flickers at its
// edge. Asked by core/code/interpreter_sites.cpp; emulation thread only.
#pragma once

#include "core/cpu/mips_instruction.h"
#include "guest/cpu_state.h"

bool view_cone_has_sites();

// For a comparison with which the game decides: 1 drops the object. `result` is the game's own
// answer, and the one for comparisons that are no such site.
uint32_t view_cone_result(const CPUState* cpu, Instruction in, uint32_t result);

// The same for native code, which knows the object and its direction from the camera.
extern "C" uint32_t psx_ws_aspect_cone_result(uint32_t pc, uint32_t result, uint32_t object,
                                              int32_t x, int32_t z, int32_t y);
