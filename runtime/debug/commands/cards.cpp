// Memory cards: their files, their bytes, and what the game did with them.
#include "input/card_files.h"

#include <vector>

#include "debug/card_trace.h"
#include "debug/commands/command.h"
#include "input/serial_trace.h"

namespace {

std::string card_json(int slot) {
    const char* path = nullptr;
    uint8_t magic[2] = {};
    int present = 0, dirty = 0;
    memcard_debug_info(slot, &path, magic, &present, &dirty);
    char letters[2], digits[5];
    std::transform(magic, magic + 2, letters,
                   [](uint8_t c) { return c >= 32 && c <= 126 ? char(c) : '?'; });
    std::snprintf(digits, sizeof digits, "%02X%02X", magic[0], magic[1]);
    Reply card;
    card.add({{"present", present != 0},
              {"dirty", dirty != 0},
              {"path", path},
              {"magic", std::string_view(letters, 2)},
              {"magic_hex", digits},
              {"flush_result", memcard_last_flush_result(slot)}});
    return card.as_object();
}

void handle_mc_status(const char*, Reply& reply) {
    const std::string first = card_json(0), second = card_json(1);
    reply.add({{"slot0", json(first)}, {"slot1", json(second)}});
}

void handle_card_buffer_dump(const char* request, Reply& reply) {
    const int slot = json_get_int(request, "slot", 0);
    const int offset = json_get_int(request, "offset", 0);
    const int length = json_get_int(request, "len", 256);
    const char* const refusal = slot < 0 || slot > 1                ? "bad slot"
                                : offset < 0 || offset > CARD_BYTES ? "bad offset"
                                : length <= 0                       ? "bad len"
                                                                    : nullptr;
    if (refusal) {
        return reply.fail(refusal);
    }
    std::vector<uint8_t> bytes(size_t(std::min<int>(length, CARD_BYTES - offset)));
    const uint32_t copied =
        memcard_debug_read_buffer(slot, uint32_t(offset), uint32_t(bytes.size()), bytes.data());
    if (copied == 0) {
        return reply.fail("slot empty or read failed");
    }
    reply.add({{"slot", slot},
               {"offset", offset},
               {"len", copied},
               {"hex", hex_text(bytes.data(), copied)}});
}

// ---- Transfers on the serial port ----

void add_transfer(ReplyList& entries, const SioCardTransfer& t, bool live) {
    constexpr const char* ENDS[] = {"open",       "success",       "abort_reselect", "abort_reset",
                                    "abort_slot", "abort_bad_cmd", "abort_other"};
    const size_t bytes = std::min<size_t>(t.bytes, SIO_CARD_TRANSFER_BYTES);
    entries.add({{"txn_seq", t.sequence},
                 {"slot", t.slot},
                 {"cmd", hex(t.command, 2)},
                 {"sector", hex(t.sector, 4)},
                 {"bytes", t.bytes},
                 {"acks", t.acknowledges},
                 {"start_byte_seq", t.first_byte},
                 {"end_byte_seq", t.last_byte},
                 {"start_func", hex(t.first_function)},
                 {"end_func", hex(t.last_function)},
                 {"end_reason", t.end < std::size(ENDS) ? ENDS[t.end] : "unknown"},
                 {"terminal_state", t.last_state},
                 {"live", live},
                 {"tx", hex_bytes(t.sent, bytes)},
                 {"rx", hex_bytes(t.answered, bytes)}});
}

void handle_card_txn_dump(const char* request, Reply& reply) {
    uint64_t total;
    const SioCardTransfer* ring = sio_get_card_txns(&total);
    const SioCardTransfer* live = sio_get_card_txn_live();
    const int count = json_get_count(request, "count", 16, 1, SIO_CARD_TRANSFERS);
    const int slot = json_get_int(request, "slot", -1);
    const uint64_t first = newest_from(total, SIO_CARD_TRANSFERS, uint64_t(count));
    const auto wanted = [slot](const SioCardTransfer& t) { return slot == -1 || t.slot == slot; };
    reply.add({{"total_closed", total},
               {"open", live != nullptr},
               {"slot_filter", slot},
               {"count", total - first}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = first; i < total; i++) {
        if (wanted(ring[i % SIO_CARD_TRANSFERS])) {
            add_transfer(entries, ring[i % SIO_CARD_TRANSFERS], false);
        }
    }
    if (live && wanted(*live)) {
        add_transfer(entries, *live, true);
    }
    entries.end("emitted");
}

// ---- What the game did with the bytes ----

void handle_card_read_summary(const char*, Reply& reply) {
    const CardReadSummaryEntry* reads;
    const uint32_t count = card_read_summary_get(&reads);
    reply.add({{"count", count}, {"cap", CARD_READS_KEPT}});
    ReplyList entries(reply, "entries");
    for (uint32_t i = 0; i < count; i++) {
        const CardReadSummaryEntry& e = reads[i];
        entries.add({{"seq", e.sequence},
                     {"cyc", e.cycle},
                     {"slot", e.slot},
                     {"cmd", hex(e.command, 2)},
                     {"sector", e.sector},
                     {"checksum", hex(e.checksum, 2)},
                     {"data_idx", e.position},
                     {"current_func", hex(e.function)},
                     {"last_store_pc", hex(e.store_pc)},
                     {"dest_ram", hex(0)},
                     {"data_peek", hex_text(e.data, sizeof e.data)}});
    }
}

void handle_card_data_writes(const char* request, Reply& reply) {
    std::vector<CardDataWriteEntry> stores(
        size_t(json_get_count(request, "count", 256, 1, CARD_STORES_KEPT)));
    stores.resize(card_data_writes_get(stores.data(), uint32_t(stores.size())));
    const uint64_t total = card_data_writes_total();
    reply.add({{"total_seq", total},
               {"avail", std::min<uint64_t>(total, CARD_STORES_KEPT)},
               {"count", stores.size()}});
    ReplyList entries(reply, "entries");
    for (const CardDataWriteEntry& e : stores) {
        entries.add({{"seq", e.sequence},
                     {"cyc", e.cycle},
                     {"addr", hex(e.address)},
                     {"value", hex(e.value)},
                     {"width", e.width},
                     {"mc_state", e.card_state},
                     {"mc_idx", e.position},
                     {"slot", e.slot},
                     {"store_pc", hex(e.store_pc)},
                     {"func", hex(e.function)}});
    }
}

// card_txn_dump has the bytes; this older trace of them is not kept.
void handle_card_trace_dump(const char* request, Reply& reply) {
    const bool filtered =
        json_get_str(request, "addr_lo", 31) || json_get_str(request, "addr_hi", 31);
    reply.add({{"total", 0},
               {"count", std::min(json_get_int(request, "count", 200), 65536)},
               {"filtered", int(filtered)},
               {"entries", list({})}});
}

constexpr Command ROWS[] = {
    {"mc_status", "", handle_mc_status},
    {"card_buffer_dump", "slot offset len", handle_card_buffer_dump},
    {"card_txn_dump", "count slot", handle_card_txn_dump},
    {"card_read_summary", "", handle_card_read_summary},
    {"card_read_summary_reset", "", [](const char*, Reply&) { card_read_summary_reset(); }},
    {"card_data_writes", "count", handle_card_data_writes},
    {"card_data_writes_reset", "", [](const char*, Reply&) { card_data_writes_reset(); }},
    {"card_trace_dump", "count addr_lo addr_hi", handle_card_trace_dump},
};

}  // namespace

const CommandFamily CARD_COMMANDS = ROWS;
