#include "input/serial_trace.h"

#include <algorithm>
#include <memory>

#include "core/cpu/exceptions.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "debug/hooks.h"
#include "guest/dispatch_state.h"
#include "input/serial_port.h"
#include "input/serial_state.h"

SioCounters g_sio_counters;

namespace {

using namespace serial;

// Takes memory when the first entry comes; the system commits it page by page.
template <typename Entry, uint32_t SIZE>
struct Ring {
    std::unique_ptr<Entry[]> entries;
    uint64_t total = 0;

    Entry& at(uint64_t place) {
        if (!entries) {
            entries = std::make_unique_for_overwrite<Entry[]>(SIZE);
        }
        return entries[place % SIZE];
    }
    void add(const Entry& entry) { at(total++) = entry; }
    const Entry* read(uint64_t* count) const {
        *count = total;
        return entries.get();
    }
};

struct Trace {
    Ring<SioByteEntry, SIO_BYTE_ENTRIES> bytes;
    Ring<SioIrqEntry, SIO_IRQ_ENTRIES> irqs;
    Ring<SioHandoffEntry, SIO_HANDOFF_ENTRIES> handoffs;
    Ring<SioCardTransfer, SIO_CARD_TRANSFERS> transfers;  // the one at `total` may be running
    bool transfer_runs = false;
    bool handoffs_armed = false;  // by the first card
} s_trace;

bool recording() {
    return g_debug_server_running != 0;
}

const CardSession& card() {
    return cards[size_t(port.card_slot)];
}

uint8_t driver_step() {
    constexpr uint32_t DRIVER_STEP = 0x7514;
    return g_psx_ram[DRIVER_STEP];
}

void note_handoff(uint8_t kind, uint8_t byte) {
    if (!recording() || !s_trace.handoffs_armed) {
        return;
    }
    s_trace.handoffs.add({kind, byte, uint16_t(i_mask & 0x7FF), g_debug_last_store_pc,
                          g_debug_current_func_addr, port.registers.ctrl, port.registers.stat,
                          uint32_t(card().state), psx_get_cycle_count()});
}

void note_card_byte(uint8_t sent, uint8_t answered, bool acknowledge) {
    if (!s_trace.transfer_runs) {
        return;
    }
    SioCardTransfer& transfer = s_trace.transfers.at(s_trace.transfers.total);
    if (transfer.bytes < SIO_CARD_TRANSFER_BYTES) {
        transfer.sent[transfer.bytes] = sent;
        transfer.answered[transfer.bytes] = answered;
    }
    transfer.bytes++;
    transfer.acknowledges = uint16_t(transfer.acknowledges + acknowledge);
    transfer.command = card().command;
    transfer.sector = card().sector();
    if (!acknowledge) {
        sio_trace_card_end(card().state == 0 && transfer.bytes > 2 ? SIO_CARD_DONE
                                                                   : SIO_CARD_BAD_COMMAND);
    }
}

}  // namespace

void sio_trace_write(bool sends) {
    SioCounters& counters = g_sio_counters;
    const Pace& pace = port.pace;
    counters.writes++;
    counters.last_ctrl = port.registers.ctrl;
    counters.writes_gated += !sends;
    if (sends && pace.sending.active) {
        (pace.queued.active ? counters.writes_dropped : counters.writes_queued)++;
    }
}

void sio_trace_data_read() {
    constexpr int32_t SENDING_FRAME = 10;
    if (recording() && port.device == Device::CARD && card().state == SENDING_FRAME) {
        card_data_writes_arm(port.registers.rx, uint16_t(card().state), uint8_t(card().position),
                             uint8_t(port.card_slot));
    }
}

void sio_trace_irq(uint32_t i_stat_before) {
    if (!recording()) {
        return;
    }
    const LastAcknowledge& acknowledge = port.last_acknowledge;
    s_trace.irqs.add({uint32_t(s_trace.irqs.total), sio_get_seq(), i_stat_before, i_stat,
                      uint32_t(card().state), uint32_t(port.device), port.registers.ctrl,
                      g_debug_current_func_addr, driver_step(),
                      uint8_t(acknowledge.device == Device::CARD ? 1 : 2), acknowledge.port,
                      acknowledge.cycles});
}

void sio_trace_card_selected() {
    g_sio_counters.card_probes++;
    g_sio_counters.card_function = g_debug_current_func_addr;
    s_trace.handoffs_armed = true;
    if (recording()) {
        SioCardTransfer& transfer = s_trace.transfers.at(s_trace.transfers.total);
        transfer = {};
        transfer.sequence = uint32_t(s_trace.transfers.total);
        transfer.first_byte = sio_get_seq();
        transfer.first_function = g_debug_current_func_addr;
        transfer.slot = uint8_t(port.card_slot);
        s_trace.transfer_runs = true;
    }
}

void sio_trace_card_end(int end) {
    if (card().state != 0) {
        g_sio_counters.card_aborts++;
        g_sio_counters.abort_state = card().state;
        g_sio_counters.abort_ctrl = port.registers.ctrl;
        note_handoff(SIO_HANDOFF_ABORT, 0);
    }
    if (!s_trace.transfer_runs) {
        return;
    }
    SioCardTransfer& transfer = s_trace.transfers.at(s_trace.transfers.total);
    transfer.last_byte = sio_get_seq();
    transfer.last_function = g_debug_current_func_addr;
    transfer.last_state = uint8_t(card().state);
    transfer.end = uint8_t(end);
    s_trace.transfers.total++;
    s_trace.transfer_runs = false;
}

SioByteTrace::SioByteTrace(uint8_t sent)
    : sent_(sent),
      card_state_(uint8_t(card().state)),
      device_(uint8_t(port.device)),
      stat_(port.registers.stat),
      aborts_(g_sio_counters.card_aborts) {}

void SioByteTrace::answered(uint8_t byte, bool acknowledge) const {
    const bool irq_enabled = port.registers.ctrl & CTRL_ACK_IRQ_ENABLE;
    SioDeviceCounters& device = g_sio_counters.devices[size_t(port.device)];
    device.bytes++;
    (!acknowledge  ? device.no_acknowledge
     : irq_enabled ? device.acknowledged
                   : device.no_irq_enable)++;
    device.last_ctrl = port.registers.ctrl;
    device.stat_before = stat_;
    device.stat_after = port.registers.stat;
    const bool to_card = port.device == Device::CARD;
    if (to_card) {
        g_sio_counters.card_acknowledges += acknowledge;
        g_sio_counters.max_card_state = std::max(g_sio_counters.max_card_state, card().state);
    }
    if (!recording()) {
        return;
    }
    if (to_card) {
        note_card_byte(sent_, byte, acknowledge);
        note_handoff(SIO_HANDOFF_SENT, sent_);
        if (acknowledge) {
            note_handoff(SIO_HANDOFF_ACKNOWLEDGED, byte);
        }
    }
    SioByteEntry entry = {};
    entry.sequence = sio_get_seq();
    entry.function = g_debug_current_func_addr;
    entry.status = debug_cpu_ptr ? debug_cpu_ptr->cop0[COP0_SR] : 0;
    entry.ctrl = port.registers.ctrl;
    entry.sent = sent_;
    entry.answered = byte;
    entry.card_state_before = card_state_;
    entry.card_state_after = uint8_t(card().state);
    entry.device_before = device_;
    entry.device_after = uint8_t(port.device);
    entry.card_aborted = g_sio_counters.card_aborts != aborts_;
    entry.irq_countdown = uint8_t(std::clamp(port.old_countdown.ticks, 0, 255));
    entry.in_exception = uint8_t(psx_get_in_exception());
    entry.driver_step = driver_step();
    entry.slot_states[0] = uint8_t(cards[0].state);
    entry.slot_states[1] = uint8_t(cards[1].state);
    s_trace.bytes.add(entry);
}

// The guest's driver hands the card over between interrupt handlers by switching the interrupt.
void sio_card_handoff_on_imask(uint32_t old_mask, uint32_t new_mask) {
    constexpr uint32_t SERIAL = 1u << 7;
    if ((old_mask ^ new_mask) & SERIAL) {
        note_handoff(new_mask & SERIAL ? SIO_HANDOFF_IRQ_ENABLED : SIO_HANDOFF_IRQ_DISABLED, 0);
    }
}

const SioByteEntry* sio_get_trace(uint64_t* total) {
    return s_trace.bytes.read(total);
}
const SioIrqEntry* sio_get_irq_ring(uint64_t* total) {
    return s_trace.irqs.read(total);
}
const SioHandoffEntry* sio_get_card_handoff(uint64_t* total) {
    return s_trace.handoffs.read(total);
}
const SioCardTransfer* sio_get_card_txns(uint64_t* total) {
    return s_trace.transfers.read(total);
}
const SioCardTransfer* sio_get_card_txn_live() {
    return s_trace.transfer_runs ? &s_trace.transfers.at(s_trace.transfers.total) : nullptr;
}
