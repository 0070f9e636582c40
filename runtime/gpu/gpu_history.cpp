#include "gpu/gpu_history.h"

#include <numeric>

uint64_t g_gp0_word_count;
uint32_t g_gp0_command_counts[256];

uint64_t gpu_get_gp0_count() {
    return g_gp0_word_count;
}

uint32_t gpu_get_opcode_count(uint32_t opcode) {
    return opcode < 256 ? g_gp0_command_counts[opcode] : 0;
}

void gpu_get_gp0_stats(uint32_t* no_operations, uint32_t* fills, uint32_t* drawing, uint32_t* state,
                       uint32_t* transfers) {
    auto sum = [](int first, int last) {
        return std::accumulate(g_gp0_command_counts + first, g_gp0_command_counts + last + 1, 0u);
    };
    *no_operations = sum(0x00, 0x01);
    *fills = sum(0x02, 0x02);
    *drawing = sum(0x20, 0x7F);
    *state = sum(0xE1, 0xE6);
    *transfers = sum(0x80, 0xDF);
}

void gpu_gp0_ring_set_frozen(int) {}
