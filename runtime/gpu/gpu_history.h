// Counts of what the guest sent to GP0, for reports and the debug server. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

extern uint64_t g_gp0_word_count;
extern uint32_t g_gp0_command_counts[256];  // by the top byte of the command word

static inline void gpu_history_count_command(uint32_t opcode) {
    ++g_gp0_command_counts[opcode & 0xFF];
}

uint64_t gpu_get_gp0_count(void);
uint32_t gpu_get_opcode_count(uint32_t opcode);
void gpu_get_gp0_stats(uint32_t* no_operations, uint32_t* fills, uint32_t* drawing, uint32_t* state,
                       uint32_t* transfers);

void gpu_gp0_ring_set_frozen(int on);

PSX_C_END
