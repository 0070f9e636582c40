#include "debug/card_trace.h"

#include <cstring>

#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "debug/hooks.h"
#include "guest/dispatch_state.h"
#include "support/record_ring.h"

namespace {

struct {
    CardReadSummaryEntry reads[CARD_READS_KEPT];
    uint32_t read_count;
    RecordRing<CardDataWriteEntry, CARD_STORES_KEPT> stores;
    CardDataWriteEntry expected;  // what is known before the store comes
} s;

}  // namespace

void card_read_summary_record(uint8_t slot, uint8_t command, uint16_t sector, uint8_t checksum,
                              uint8_t position, const uint8_t* data) {
    if (s.read_count == CARD_READS_KEPT) {
        return;
    }
    CardReadSummaryEntry& entry = s.reads[s.read_count];
    entry = {.sequence = s.read_count,
             .cycle = psx_get_cycle_count(),
             .function = g_debug_current_func_addr,
             .store_pc = g_debug_last_store_pc,
             .sector = sector,
             .slot = slot,
             .command = command,
             .checksum = checksum,
             .position = position};
    if (data) {
        std::memcpy(entry.data, data, sizeof entry.data);
    }
    s.read_count++;
}

uint32_t card_read_summary_get(const CardReadSummaryEntry** entries) {
    *entries = s.reads;
    return s.read_count;
}

void card_read_summary_reset() {
    s.read_count = 0;
}

void card_data_writes_arm(uint8_t byte, uint16_t card_state, uint8_t position, uint8_t slot) {
    s.expected = {.value = byte, .card_state = card_state, .position = position, .slot = slot};
    g_card_data_writes_armed = 1;
}

int card_data_store_seen(uint32_t physical, uint32_t value, uint32_t width) {
    if ((value & 0xFF) != s.expected.value) {
        return 0;
    }
    CardDataWriteEntry entry = s.expected;
    entry.sequence = s.stores.total();
    entry.cycle = psx_get_cycle_count();
    entry.address = physical;
    entry.store_pc = g_debug_last_store_pc;
    entry.function = g_debug_current_func_addr;
    entry.value = value;
    entry.width = uint8_t(width);
    s.stores.add(entry);
    g_card_data_writes_armed = 0;
    return 1;
}

uint64_t card_data_writes_total() {
    return s.stores.total();
}

uint32_t card_data_writes_get(CardDataWriteEntry* entries, uint32_t max) {
    return uint32_t(s.stores.copy_newest(entries, max));
}

void card_data_writes_reset() {
    s.stores.clear();
    g_card_data_writes_armed = 0;
}
