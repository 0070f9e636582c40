// The arithmetic of the GTE commands on the register words themselves. Only the register file
// (gte.cpp) calls this.
#pragma once

#include "guest/cpu_state.h"

// Runs the command; false when the word names none. Leaves every word canonical.
bool gte_run_command(CPUState* cpu, uint32_t command);

// The 15-bit colour that IRGB and ORGB show of IR1 to IR3.
uint32_t gte_packed_colour(const uint32_t* data);

// FLAG with its summary bit: set when any error bit is, but for those of IR3, IR0 and the colours.
inline uint32_t gte_summarised_flag(uint32_t flag) {
    return flag & 0x7F87E000 ? flag | 0x80000000 : flag;
}
