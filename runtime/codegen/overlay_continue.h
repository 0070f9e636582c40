// Guest code calls and returns all the time. Where a function of a native overlay library has run
// from an address before, it is found here at once, without asking who else might have code there.
// Emulation thread only.
#pragma once

#include <cstdint>

#include "codegen/overlay_loader.h"

constexpr uint32_t OVERLAY_READY_SLOTS = 8192;
extern uint32_t g_overlay_ready_pcs[OVERLAY_READY_SLOTS];

int overlay_loader_run_ready(CPUState* cpu, uint32_t pc);

// 1 when it ran; cpu->pc then holds the next address. 0: ask everybody in turn.
inline int overlay_loader_continue(CPUState* cpu, uint32_t pc) {
    return g_overlay_code_known && g_overlay_ready_pcs[(pc >> 2) % OVERLAY_READY_SLOTS] == pc &&
           overlay_loader_run_ready(cpu, pc);
}
