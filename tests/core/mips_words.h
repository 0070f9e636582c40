// Instruction words for tests that put small pieces of code into guest memory.
#pragma once

#include <cstdint>

constexpr uint32_t special(uint32_t function, uint32_t rs, uint32_t rt, uint32_t rd,
                           uint32_t shift = 0) {
    return rs << 21 | rt << 16 | rd << 11 | shift << 6 | function;
}
constexpr uint32_t immediate(uint32_t opcode, uint32_t rs, uint32_t rt, uint32_t value) {
    return opcode << 26 | rs << 21 | rt << 16 | (value & 0xFFFF);
}
constexpr uint32_t jump(uint32_t opcode, uint32_t target) {
    return opcode << 26 | (target >> 2 & 0x03FFFFFF);
}

constexpr uint32_t NOP = 0;
constexpr uint32_t RFE = 0x42000010;
constexpr uint32_t j(uint32_t target) {
    return jump(2, target);
}
constexpr uint32_t jal(uint32_t target) {
    return jump(3, target);
}
constexpr uint32_t addiu(uint32_t rt, uint32_t rs, uint32_t value) {
    return immediate(9, rs, rt, value);
}
constexpr uint32_t lui(uint32_t rt, uint32_t value) {
    return immediate(15, 0, rt, value);
}
constexpr uint32_t lw(uint32_t rt, uint32_t offset, uint32_t rs) {
    return immediate(35, rs, rt, offset);
}
constexpr uint32_t sw(uint32_t rt, uint32_t offset, uint32_t rs) {
    return immediate(43, rs, rt, offset);
}
constexpr uint32_t addu(uint32_t rd, uint32_t rs, uint32_t rt) {
    return special(33, rs, rt, rd);
}
constexpr uint32_t jr(uint32_t rs) {
    return special(8, rs, 0, 0);
}
constexpr uint32_t beq(uint32_t rs, uint32_t rt, uint32_t words) {
    return immediate(4, rs, rt, words);
}
constexpr uint32_t bne(uint32_t rs, uint32_t rt, uint32_t words) {
    return immediate(5, rs, rt, words);
}
constexpr uint32_t mfc0(uint32_t rt, uint32_t rd) {
    return 0x40000000 | rt << 16 | rd << 11;
}
constexpr uint32_t mtc0(uint32_t rt, uint32_t rd) {
    return 0x40800000 | rt << 16 | rd << 11;
}
