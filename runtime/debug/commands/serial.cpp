// The serial port: every byte between the console, its pads and its memory cards.
#include "input/serial_trace.h"

#include "core/memory/memory_bus.h"
#include "debug/commands/command.h"
#include "input/pad_protocol.h"
#include "state/state_fields.h"

namespace {

enum { NO_DEVICE, CONTROLLER, MEMORY_CARD };  // of the counters

void handle_sio_state(const char*, Reply& reply) {
    const StateView port = view_device(SECTION_SERIAL_PORT);
    const SioCounters& c = g_sio_counters;
    reply.add({{"sio_stat", hex(port["stat"], 4)},
               {"sio_ctrl", hex(port["ctrl"], 4)},
               {"sio_rx", hex(port["rx"], 2)},
               {"pad_buttons", hex(sio_get_pad_buttons_slot(0), 4)},
               {"mc_probes", c.card_probes},
               {"mc_acks", c.card_acknowledges},
               {"mc_cmds", c.card_commands},
               {"mc_reads", c.card_reads},
               {"mc_read_done", c.card_reads_done},
               {"mc_last_caller", hex(c.card_function)},
               {"mc_aborts", c.card_aborts},
               {"mc_abort_state", c.abort_state},
               {"mc_abort_ctrl", hex(c.abort_ctrl, 4)},
               {"mc_max_state", c.max_card_state},
               {"tx_writes", c.writes},
               {"tx_gated", c.writes_gated},
               {"last_ctrl_on_tx", hex(c.last_ctrl, 4)}});
}

std::string device_json(const SioDeviceCounters& d) {
    Reply device;
    device.add({{"tx_total", d.bytes},
                {"armed", d.acknowledged},
                {"no_ack", d.no_acknowledge},
                {"no_ackirqen", d.no_irq_enable},
                {"ctrl_last", hex(d.last_ctrl, 4)},
                {"stat_pre_last", hex(d.stat_before, 4)},
                {"stat_post_last", hex(d.stat_after, 4)}});
    return device.as_object();
}

void handle_sio_arm_audit(const char*, Reply& reply) {
    const SioDeviceCounters* devices = g_sio_counters.devices;
    const std::string card = device_json(devices[MEMORY_CARD]);
    const std::string pad = device_json(devices[CONTROLLER]);
    const std::string none = device_json(devices[NO_DEVICE]);
    reply.add(
        {{"countdown_after_last_card", view_device(SECTION_SERIAL_PORT)["ack_cycles"]},
         {"by_device", object({{"card", json(card)}, {"pad", json(pad)}, {"none", json(none)}})}});
}

// Bytes go over the wire one by one; there are no bursts to count.
void handle_sio_burst_stats(const char*, Reply& reply) {
    reply.add({{"calls", 0},
               {"iters_total", 0},
               {"iter_max", 0},
               {"break_idle", 0},
               {"break_mode_clear", 0},
               {"break_capped", 0},
               {"fires_in_burst", 0},
               {"last_iters", 0},
               {"last_break_reason", "n/a"}});
}

void handle_pace_state(const char*, Reply& reply) {
    constexpr const char* OWNERS[] = {"none", "card", "pad", "unknown"};
    constexpr int QUANTUM_CYCLES = 64;
    const StateView port = view_device(SECTION_SERIAL_PORT);
    const SioCounters& c = g_sio_counters;
    reply.add({{"sio_model", "cycle_paced"},
               {"sio_quantum_cycles", QUANTUM_CYCLES},
               {"timing_active", port["active"]},
               {"shift_active", port["sending.active"]},
               {"shift_remaining", port["sending_cycles"]},
               {"tx_buffered", port["queued.active"]},
               {"ack_active", port["ack_pending"]},
               {"ack_remaining", port["ack_cycles"]},
               {"bus_owner", OWNERS[port["kind"]]},
               {"bus_byte_index", port["bytes_since_select"]},
               {"tx_writes_buffered", c.writes_queued},
               {"tx_writes_dropped_busy", c.writes_dropped},
               {"tx_writes_dropped_cross_device", 0},
               {"tx_buffer_promoted", c.promoted},
               {"tx_buffer_promoted_during_card", c.promoted_during_card},
               {"pad_byte_processed_in_card_data", c.pad_bytes_during_card},
               {"cross_device_pad_during_card", c.pad_bytes_during_card}});
}

// ---- Bytes ----

void add_byte(ReplyList& entries, const SioByteEntry& e) {
    entries.add({{"seq", e.sequence},
                 {"tx", hex(e.sent, 2)},
                 {"rx", hex(e.answered, 2)},
                 {"mc_pre", e.card_state_before},
                 {"mc_post", e.card_state_after},
                 {"dev_pre", e.device_before},
                 {"dev_post", e.device_after},
                 {"ctrl", hex(e.ctrl, 4)},
                 {"func", hex(e.function)},
                 {"abort", e.card_aborted},
                 {"irq_cd", e.irq_countdown},
                 {"in_exc", e.in_exception},
                 {"ctr", e.driver_step},
                 {"sr", hex(e.status)},
                 {"slot0", e.slot_states[0]},
                 {"slot1", e.slot_states[1]}});
}

void handle_sio_trace(const char* request, Reply& reply) {
    uint64_t total;
    const SioByteEntry* ring = sio_get_trace(&total);
    const int count = json_get_count(request, "count", 64, 1, SIO_BYTE_ENTRIES);
    const uint64_t first = newest_from(total, SIO_BYTE_ENTRIES, uint64_t(count));
    reply.add({{"total", total}, {"count", total - first}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = first; i < total; i++) {
        add_byte(entries, ring[i % SIO_BYTE_ENTRIES]);
    }
}

// What lies around one byte: from "before" to "after" bytes away.
struct ByteWindow {
    int64_t byte;
    uint64_t first, last;

    ByteWindow(const char* request, const char* key) : byte(json_get_int(request, key, -1)) {
        const int before = std::max(json_get_int(request, "before", 8), 0);
        const int after = std::max(json_get_int(request, "after", 16), 0);
        first = uint64_t(std::max<int64_t>(byte - before, 0));
        last = uint64_t(byte + after);
    }
};

void handle_sio_trace_window(const char* request, Reply& reply) {
    const ByteWindow window(request, "seq");
    if (window.byte < 0) {
        return reply.fail("missing seq");
    }
    uint64_t total;
    const SioByteEntry* ring = sio_get_trace(&total);
    const uint64_t oldest = newest_from(total, SIO_BYTE_ENTRIES, SIO_BYTE_ENTRIES);
    reply.add({{"total", total}, {"oldest", oldest}, {"seq", window.byte}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = std::max(window.first, oldest); i < total && i <= window.last; i++) {
        add_byte(entries, ring[i % SIO_BYTE_ENTRIES]);
    }
    entries.end("emitted");
}

// ---- Interrupts ----

void add_irq(ReplyList& entries, const SioIrqEntry& e) {
    entries.add({{"seq", e.sequence},
                 {"src", e.source == 1   ? "card"
                         : e.source == 2 ? "pad"
                                         : "unknown"},
                 {"slot", e.port},
                 {"delay", e.delay},
                 {"byte_seq", e.byte_sequence},
                 {"mc_state", e.card_state},
                 {"active_device", e.device},
                 {"ctrl", hex(e.ctrl, 4)},
                 {"func", hex(e.function)},
                 {"counter_7514", hex(e.driver_step)},
                 {"i_stat_before", hex(e.i_stat_before)},
                 {"i_stat_after", hex(e.i_stat_after)}});
}

void handle_sio_irq_dump(const char* request, Reply& reply) {
    uint64_t total;
    const SioIrqEntry* ring = sio_get_irq_ring(&total);
    const int count = json_get_count(request, "count", 64, 1, SIO_IRQ_ENTRIES);
    const int source = json_get_int(request, "src", -1);
    const uint64_t first = newest_from(total, SIO_IRQ_ENTRIES, uint64_t(count));
    reply.add({{"total", total}, {"shown", total - first}, {"src_filter", source}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = first; i < total; i++) {
        const SioIrqEntry& e = ring[i % SIO_IRQ_ENTRIES];
        if (source < 0 || e.source == source) {
            add_irq(entries, e);
        }
    }
    entries.end("emitted");
}

void handle_sio_irq_window(const char* request, Reply& reply) {
    const ByteWindow window(request, "byte_seq");
    if (window.byte < 0) {
        return reply.fail("missing byte_seq");
    }
    uint64_t total;
    const SioIrqEntry* ring = sio_get_irq_ring(&total);
    const uint64_t oldest = newest_from(total, SIO_IRQ_ENTRIES, SIO_IRQ_ENTRIES);
    const int source = json_get_int(request, "src", -1);
    reply.add({{"total", total},
               {"available", total - oldest},
               {"byte_seq", window.byte},
               {"src_filter", source}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = oldest; i < total; i++) {
        const SioIrqEntry& e = ring[i % SIO_IRQ_ENTRIES];
        if (e.byte_sequence >= window.first && e.byte_sequence <= window.last &&
            (source < 0 || e.source == source)) {
            add_irq(entries, e);
        }
    }
    entries.end("emitted");
}

void handle_card_handoff(const char* request, Reply& reply) {
    constexpr const char* KINDS[] = {"?", "probe_abort", "b7_set", "b7_clear", "tx", "card_ack"};
    uint64_t total;
    const SioHandoffEntry* ring = sio_get_card_handoff(&total);
    const int count = json_get_count(request, "count", 64, 0, SIO_HANDOFF_ENTRIES);
    const uint64_t first = newest_from(total, SIO_HANDOFF_ENTRIES, uint64_t(count));
    reply.add({{"armed", int(ring != nullptr)}, {"total", total}, {"count", total - first}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = first; i < total; i++) {
        const SioHandoffEntry& e = ring[i % SIO_HANDOFF_ENTRIES];
        entries.add({{"kind", e.kind < std::size(KINDS) ? KINDS[e.kind] : "?"},
                     {"byte", hex(e.byte, 2)},
                     {"imask", hex(e.i_mask, 3)},
                     {"pc", hex(e.store_pc)},
                     {"func", hex(e.function)},
                     {"ctrl", hex(e.ctrl, 4)},
                     {"stat", hex(e.stat, 4)},
                     {"card_state", e.card_state},
                     {"cyc", e.cycle}});
    }
}

// ---- Traces that the byte trace has made superfluous; tools find them empty ----

void handle_empty_window(const char* request, Reply& reply) {
    const int byte = json_get_int(request, "byte_seq", -1);
    if (byte < 0) {
        return reply.fail("missing byte_seq");
    }
    reply.add({{"total", 0},
               {"available", 0},
               {"byte_seq", byte},
               {"entries", list({})},
               {"emitted", 0}});
}

constexpr Command ROWS[] = {
    {"sio_state", "fields", handle_sio_state, SECTION_SERIAL_PORT},
    {"sio_arm_audit", "", handle_sio_arm_audit},
    {"sio_burst_stats", "", handle_sio_burst_stats},
    {"pace_state", "", handle_pace_state},
    {"sio_trace", "count", handle_sio_trace},
    {"sio_trace_window", "seq before after", handle_sio_trace_window},
    {"sio_irq_dump", "count src", handle_sio_irq_dump},
    {"sio_irq_window", "byte_seq before after src", handle_sio_irq_window},
    {"card_handoff", "count", handle_card_handoff},
    {"chain_trace", "count", reply_no_records},
    {"sio_pc_trace", "count addr_lo addr_hi", reply_no_records},
    {"sio_pc_window", "byte_seq before after addr_lo addr_hi", handle_empty_window},
    {"sio_ctrl_reg_trace", "count", reply_no_records},
    {"sio_ctrl_reg_window", "byte_seq before after", handle_empty_window},
    {"sio_ctrl_reg_clear", "", reply_done},
    {"restore_trace_window", "byte_seq before after", handle_empty_window},
};

}  // namespace

const CommandFamily SERIAL_COMMANDS = ROWS;
