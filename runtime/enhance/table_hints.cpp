#include "enhance/table_hints.h"

#include <iterator>

namespace {

// The first tag whose table is known wins.
constexpr uint32_t TAGS[] = {0x45444F43, 0x574F4C47, 0x5F584F42};  // CODE, GLOW, BOX_

struct {
    uint32_t last = 0, sibling = 0;
    uint32_t tagged[std::size(TAGS)] = {};
} tables;

// Where that engine keeps them, word by word.
bool is_table(uint32_t address) {
    return (address & 0xFFFF8003) == 0x800F0000;
}

}  // namespace

void psx_qv_note_wood_batch_ot(uint32_t address) {
    tables.last = is_table(address) ? address : tables.last;
}

void psx_qv_note_wood_batch_ot_tagged(uint32_t address, uint32_t tag) {
    psx_qv_note_wood_batch_ot(address);
    for (size_t i = 0; i < std::size(TAGS); ++i) {
        if (tag == TAGS[i] && is_table(address)) {
            tables.tagged[i] = address;
        }
    }
}

uint32_t psx_qv_wood_batch_ot() {
    for (const uint32_t table : tables.tagged) {
        if (table) {
            return table;
        }
    }
    return tables.last;
}

void psx_qv_note_sibling_ot_hint(uint32_t address) {
    tables.sibling = is_table(address) ? address : tables.sibling;
}

uint32_t psx_qv_sibling_ot_hint() {
    return tables.sibling;
}
