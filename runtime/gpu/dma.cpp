#include "gpu/dma.h"

#include <algorithm>
#include <cstdio>

#include "cdrom/cdrom_commands.h"
#include "codegen/overlay_capture.h"
#include "core/code_coherence.h"
#include "core/cycles.h"
#include "core/exceptions.h"
#include "core/frozen_time.h"
#include "core/interrupts.h"
#include "core/memory_bus.h"
#include "core/mod_memory.h"
#include "debug/hooks.h"
#include "enhance/widescreen_primitives.h"
#include "gpu/dma_history.h"
#include "gpu/dma_list.h"
#include "gpu/gpu_ports.h"
#include "gpu/mdec.h"
#include "gpu/ui_prepass.h"
#include "spu/audio_trace.h"
#include "spu/spu_registers.h"
#include "support/bytes.h"

// Three kinds of transfer. The movie decoder and the drive take and give words at their own pace:
// their channels keep a record that every advance of guest time moves on. An ordering table is
// walked step by step while the CPU stands still, as on the console, where the GPU owns the bus
// meanwhile. All other transfers move their words when they are started; for the GPU and the sound
// processor only the end, with its interrupt, comes as late as it would.

int32_t g_dma_cur_ch = -1;
uint32_t g_dma_cur_madr, g_dma_cur_bcr;
uint32_t g_dma_initiator_pc;

namespace {

constexpr uint32_t kRegisters = 0x1F801080;
constexpr uint32_t kDpcrOffset = 0x70;
constexpr uint32_t kDicrOffset = 0x74;

constexpr uint32_t kFromRam = 1u << 0;
constexpr uint32_t kStepDown = 1u << 1;
constexpr uint32_t kStarted = 1u << 24;
constexpr uint32_t kTrigger = 1u << 28;
enum SyncMode { SYNC_MANUAL, SYNC_BLOCKS, SYNC_LIST };

constexpr uint32_t kDicrForce = 1u << 15;
constexpr uint32_t kDicrMasterEnable = 1u << 23;
constexpr uint32_t kDicrWritable = 0x00FF807F;
constexpr uint32_t kDicrFlags = 0x7F000000;
constexpr uint32_t kDicrPending = 1u << 31;

constexpr uint32_t kMaxWords = 0x80000;
constexpr uint32_t kMaxListNodes = 0x40000;
constexpr uint32_t kBurstWords = 32;  // of the movie decoder; the drive's words share an event too
constexpr uint32_t kMdecOutCyclesPerWord = 14;
constexpr uint32_t kSpuCyclesPerWord = 48;
constexpr uint32_t kForeseenCycles = 4096;
constexpr uint32_t kNever = PSX_NO_EVENT;

// Stacks and stream buffers lie here, never code that would be worth capturing.
constexpr uint32_t kNoCodeBegin = 0x1C0000, kNoCodeEnd = 0x200000;

struct Channel {
    uint32_t madr, bcr, chcr;

    SyncMode sync() const { return SyncMode(chcr >> 9 & 3); }
    bool from_ram() const { return chcr & kFromRam; }
    uint32_t step() const { return chcr & kStepDown ? uint32_t(-4) : 4; }
};

// A transfer that its device paces.
struct PacedTransfer {
    uint8_t active, started;
    uint32_t total, remaining;  // words
    uint32_t budget;            // cycles that no word has used yet
    uint32_t start;             // address; the drive's channel alone keeps it
};

// The words have moved already, the end is still to come.
struct PendingEnd {
    uint8_t active;
    uint32_t words, cycles;
};

// Everything that a save state holds.
struct State {
    Channel channels[DMA_CHANNELS];
    uint32_t dpcr, dicr;
    PacedTransfer mdec_in, mdec_out, cdrom;
    DmaListWalk walk;
    PendingEnd ends[DMA_CHANNELS];
};

State s;
uint32_t s_initiators[DMA_CHANNELS];  // guest code that started each channel

// While the CPU is held for a walk, its end can be foreseen: it does not come before `until_cycle`.
// Other channels may write to the list, and a VBlank may run code of mods; then it is looked for
// again.
struct {
    bool active;
    uint64_t until_cycle;
    uint64_t vblanks;
} s_hold;

uint32_t ram_address(uint32_t address) {
    return address & g_psx_ram_mask & 0x7FFFFC;
}

uint32_t ram_word(uint32_t address) {
    return load_le<uint32_t>(g_psx_ram + address);
}

bool enabled(uint32_t channel) {
    return s.dpcr >> (4 * channel + 3) & 1;
}

bool runs(uint32_t channel) {
    return (s.channels[channel].chcr & kStarted) && enabled(channel);
}

// BCR's size field, where 0 stands for 0x10000.
uint32_t block_words(uint32_t bcr) {
    return (bcr & 0xFFFF) ? (bcr & 0xFFFF) : 0x10000;
}

// ---- Whose words are moving ----

struct Transfer {
    int32_t channel;
    uint32_t madr, bcr, initiator;
};

Transfer begin_words(uint32_t channel) {
    const Transfer outer = {g_dma_cur_ch, g_dma_cur_madr, g_dma_cur_bcr, g_dma_initiator_pc};
    g_dma_cur_ch = int32_t(channel);
    g_dma_cur_madr = s.channels[channel].madr;
    g_dma_cur_bcr = s.channels[channel].bcr;
    g_dma_initiator_pc = s_initiators[channel];
    ++g_dma_exec_depth;
    return outer;
}

void end_words(const Transfer& outer) {
    --g_dma_exec_depth;
    g_dma_cur_ch = outer.channel;
    g_dma_cur_madr = outer.madr;
    g_dma_cur_bcr = outer.bcr;
    g_dma_initiator_pc = outer.initiator;
}

// ---- Interrupt ----

uint32_t dicr_with_pending() {
    const bool pending =
        (s.dicr & kDicrForce) || ((s.dicr & kDicrMasterEnable) && (s.dicr & kDicrFlags));
    return s.dicr | (pending ? kDicrPending : 0);
}

// A change of DICR, or a channel that starts or ends.
void trace(DmaTraceEntry entry) {
    entry.dpcr = s.dpcr;
    entry.dicr_after = dicr_with_pending();
    if (entry.channel >= 0) {
        const Channel& ch = s.channels[entry.channel];
        entry.madr = ch.madr;
        entry.bcr = ch.bcr;
        entry.chcr = ch.chcr;
    }
    dma_history_trace(&entry);
}

void change_dicr(uint32_t value) {
    const uint32_t before = dicr_with_pending();
    s.dicr = value;
    if (~before & dicr_with_pending() & kDicrPending) {
        psx_irq_raise(IRQ_DMA, s.dicr & kDicrFlags);
    }
}

void complete(uint32_t channel) {
    Channel& ch = s.channels[channel];
    const uint32_t dicr = dicr_with_pending(), irqs = i_stat;
    ch.chcr &= ~(kStarted | kTrigger);
    if ((s.dicr & kDicrMasterEnable) && (s.dicr >> (16 + channel) & 1)) {
        change_dicr(s.dicr | 1u << (24 + channel));
    }
    trace({.kind = DMA_TRACE_COMPLETE,
           .channel = int32_t(channel),
           .dicr_before = dicr,
           .i_stat_before = irqs});
    event_ring_record_aux(EVENT_DMA_DONE, int(channel), ch.chcr);
    event_ring_record_aux(EVENT_DEQ, int(channel) + 1, ch.chcr);
}

void complete_later(uint32_t channel, uint32_t words, uint32_t cycles) {
    if (g_psx_render_pass_active) {  // guest time stands still
        complete(channel);
        return;
    }
    s.ends[channel] = {1, words, cycles};
    event_ring_record_aux(EVENT_DMA_SCHED, int(channel), s.channels[channel].chcr);
}

void finish_paced(uint32_t channel, PacedTransfer& transfer) {
    transfer = {};
    s.ends[channel] = {};
    complete(channel);
}

// ---- GPU ----

const DmaListOps gpu_ll_ops = {
    .resolve_address = [](void*,
                          uint32_t address) { return psx_mod_gpu_dma_resolve_address(address); },
    .read_word = [](void*, uint32_t address) { return psx_read_word(address); },
    .observe_header = [](void*, uint32_t node,
                         uint32_t header) { gpu_ws_validate_linked_list_header(node, header); },
    .begin_node =
        [](void*, uint32_t node, uint32_t words) {
            gpu_ws_validate_linked_list_node(node, words);
            gp0_ot_rank += words == 0;
            return 1;
        },
    .emit_word =
        [](void*, uint32_t address, uint32_t word) {
            gpu_set_gp0_source(address);
            gpu_write_gp0(word);
        },
    .complete =
        [](void*, int aborted) {
            dma_history_walk_end(&s.walk);
            gpu_timeline_note(GPU_TIMELINE_LIST_END, s.walk.nodes, s.walk.steps);
            s.channels[DMA_GPU].madr = aborted ? s.walk.node : DMA_LIST_END;
            gpu_ws_end_linked_list();
            complete(DMA_GPU);
        },
};

void advance_walk(uint32_t cycles) {
    const Transfer outer = begin_words(DMA_GPU);
    dma_gpu_ll_advance(&s.walk, cycles, &gpu_ll_ops, nullptr);
    end_words(outer);
}

// Devices that look only at the end of the walk see no difference between one advance by many
// cycles and many advances by one.
uint32_t cycles_to_walk_event() {
    if (!s_hold.active) {
        return dma_gpu_ll_cycles_to_event(&s.walk);
    }
    if (psx_cycle_count >= s_hold.until_cycle || s_hold.vblanks != g_vblank_raise_count) {
        s_hold.until_cycle =
            psx_cycle_count +
            dma_gpu_ll_cycles_to_end(&s.walk, kForeseenCycles, &gpu_ll_ops, nullptr, psx_peek_word);
        s_hold.vblanks = g_vblank_raise_count;
    }
    return uint32_t(s_hold.until_cycle - psx_cycle_count);
}

bool walk_runs() {
    return s.walk.active && runs(DMA_GPU);
}

// The GPU owns the bus while it reads an ordering table: the CPU stands still.
void hold_cpu() {
    if (psx_in_device_service || g_ls_replay_active || g_psx_guest_time_frozen) {
        return;
    }
    const uint64_t host_start_us = host_span_begin();
    DmaHoldEntry hold = {.start_cycle = psx_cycle_count,
                         .store_pc = g_debug_last_store_pc,
                         .madr = s.channels[DMA_GPU].madr,
                         .in_exception = uint8_t(psx_get_in_exception())};
    s_hold = {true, 0, 0};
    while (walk_runs()) {
        const uint32_t steps = s.walk.steps;
        ++hold.iterations;
        psx_advance_cycles(cycles_to_walk_event());
        psx_devices_service_to_now();
        if (s.walk.steps == steps) {
            break;  // time does not pass
        }
    }
    s_hold = {};
    hold.cycles = uint32_t(psx_cycle_count - hold.start_cycle);
    hold.steps = s.walk.steps;
    hold.host_us = uint32_t(host_span_begin() - host_start_us);
    hold.walk_active = s.walk.active;
    dma_history_hold(&hold);
}

void start_list() {
    dma_history_walk_start(s.walk.active);
    if (s.walk.active) {
        return;
    }
    const uint32_t first = psx_mod_gpu_dma_resolve_address(s.channels[DMA_GPU].madr);
    gpu_ws_begin_linked_list();
    gpu_ws_prepass_linked_list(first);
    dma_gpu_ll_start(&s.walk, first, kMaxListNodes);
    gpu_timeline_note(GPU_TIMELINE_LIST_START, first, 0);
    event_ring_record_aux(EVENT_DMA_SCHED, DMA_GPU, s.channels[DMA_GPU].chcr);
    while (g_psx_render_pass_active && s.walk.active) {  // no time passes that could drive it
        advance_walk(UINT32_MAX);
    }
    if (s.walk.active) {
        hold_cpu();
    }
}

void start_gpu() {
    Channel& ch = s.channels[DMA_GPU];
    uint32_t words = 0;
    if (ch.sync() == SYNC_BLOCKS) {
        words = (ch.bcr & 0xFFFF) * (ch.bcr >> 16);
    } else if (ch.from_ram()) {
        words = block_words(ch.bcr);
    }
    uint32_t address = ram_address(ch.madr);
    for (uint32_t left = words; left > 0; --left) {
        if (ch.from_ram()) {
            gpu_set_gp0_source(address);
            gpu_write_gp0(ram_word(address));
        } else {
            psx_write_word(address, gpu_read_gpuread());
        }
        address = ram_address(address + ch.step());
    }
    ch.madr = address;
    if (words == 0) {
        complete(DMA_GPU);
    } else {
        complete_later(DMA_GPU, words, words);
    }
}

// ---- The other transfers that move at once ----

void start_spu(uint32_t words) {
    Channel& ch = s.channels[DMA_SPU];
    const uint32_t first = ram_address(ch.madr);
    uint32_t address = first;
    for (uint32_t left = words; left > 0; --left) {
        if (ch.from_ram()) {
            spu_dma_write(ram_word(address));
        } else {
            psx_write_word(address, spu_dma_read());
        }
        address = ram_address(address + ch.step());
    }
    audio_trace_event(ch.from_ram() ? AUDIO_EVENT_DMA_IN : AUDIO_EVENT_DMA_OUT, words, first);
    ch.madr = address;
    complete_later(DMA_SPU, words, words * kSpuCyclesPerWord);  // at most 0x80000 words
}

// Nothing is plugged into the expansion port.
void start_pio(uint32_t words) {
    Channel& ch = s.channels[DMA_PIO];
    uint32_t address = ram_address(ch.madr);
    for (uint32_t left = words; left > 0; --left) {
        if (!ch.from_ram()) {
            psx_write_word(address, 0);
        }
        address = ram_address(address + ch.step());
    }
    ch.madr = address;
    complete(DMA_PIO);
}

// Every entry points to the one below it.
void start_clear_table() {
    const Channel& ch = s.channels[DMA_CLEAR_TABLE];
    uint32_t address = ram_address(ch.madr);
    for (uint32_t left = block_words(ch.bcr); left > 0; --left) {
        const uint32_t below = ram_address(address - 4);
        psx_write_word(address, left == 1 ? DMA_LIST_END : below);
        address = below;
    }
    complete(DMA_CLEAR_TABLE);
}

// ---- Drive ----

bool may_hold_code(uint32_t address) {
    return address < kNoCodeBegin || address >= kNoCodeEnd;
}

// The part of a transfer that lies above its first word in RAM.
uint32_t captured_bytes(uint32_t address, uint32_t words) {
    return uint32_t(std::min<uint64_t>(uint64_t(words) * 4, g_psx_ram_size - address));
}

void start_cdrom(uint32_t words) {
    Channel& ch = s.channels[DMA_CDROM];
    if (ch.from_ram()) {  // the drive takes no data
        ch.chcr &= ~(kStarted | kTrigger);
        return;
    }
    if (s.cdrom.active) {
        return;
    }
    ch.madr = ram_address(ch.madr);
    s.cdrom = {1, 0, words, words, 0, ch.madr};
    dma_history_cdrom_start(ch.madr, words, ch.bcr, ch.chcr);
    if (words == 0) {
        dma_history_cdrom_end(true);
        finish_paced(DMA_CDROM, s.cdrom);
    }
}

void advance_cdrom(uint32_t cycles) {
    PacedTransfer& transfer = s.cdrom;
    Channel& ch = s.channels[DMA_CDROM];
    if (!dma_cdrom_transfer_active()) {
        return;
    }
    const uint32_t start = ram_address(transfer.start);
    if (transfer.remaining > 0 && cdrom_dma_ready()) {
        if (transfer.remaining == transfer.total && may_hold_code(start)) {
            overlay_capture_before_dma(start, captured_bytes(start, transfer.total));
        }
        const Transfer outer = begin_words(DMA_CDROM);
        for (; cycles > 0 && transfer.remaining > 0 && cdrom_dma_ready(); --cycles) {
            const uint32_t address = ram_address(ch.madr);
            const uint32_t word = cdrom_dma_read();
            psx_write_word(address, word);
            dma_history_cdrom_word(address, word);
            dirty_ram_mark_executable_range(address, 4);
            ch.madr = ram_address(address + ch.step());
            --transfer.remaining;
        }
        end_words(outer);
        s_hold.until_cycle = 0;
    }
    if (transfer.remaining == 0) {
        dma_history_cdrom_end(true);
        if (may_hold_code(start)) {
            dma_history_log_disc_data(cdrom_get_setloc_lba(), start,
                                      captured_bytes(start, transfer.total));
            overlay_capture_on_dma(start, captured_bytes(start, transfer.total), g_psx_ram + start);
        }
        finish_paced(DMA_CDROM, transfer);
    }
}

// ---- Movie decoder ----

void start_mdec(uint32_t channel, PacedTransfer& transfer, uint32_t words) {
    if (!transfer.active) {
        s.channels[channel].madr = ram_address(s.channels[channel].madr);
        transfer = {1, 0, words, words, 0, 0};
    }
    transfer.started = 1;
}

uint32_t feed_mdec(Channel& ch, uint32_t words) {
    uint32_t moved = 0;
    while (moved < words && mdec_dma_write_ready()) {
        const uint32_t address = ram_address(ch.madr);
        uint32_t taken = 1;
        if (ch.step() == 4) {
            const uint32_t run = std::min(words - moved, (g_psx_ram_size - address) / 4);
            taken = mdec_dma_write_words(g_psx_ram + address, run);
        } else {
            mdec_dma_write_word(ram_word(address));
        }
        ch.madr = ram_address(address + taken * ch.step());
        moved += taken;
    }
    return moved;
}

uint32_t drain_mdec(Channel& ch, uint32_t words) {
    uint32_t moved = 0;
    for (; moved < words && mdec_dma_read_ready(); ++moved) {
        const uint32_t address = ram_address(ch.madr);
        psx_write_word(address, mdec_dma_read_word());
        ch.madr = ram_address(address + ch.step());
    }
    s_hold.until_cycle = 0;
    return moved;
}

struct MdecChannel {
    uint32_t channel;
    PacedTransfer& transfer;
    bool from_ram;
    uint32_t cycles_per_word;
    int (*ready)(void);
    uint32_t (*move)(Channel& ch, uint32_t words);

    bool right_way() const { return s.channels[channel].from_ram() == from_ram; }
};

const MdecChannel kMdecChannels[] = {
    {DMA_MDEC_IN, s.mdec_in, true, 1, mdec_dma_write_ready, feed_mdec},
    {DMA_MDEC_OUT, s.mdec_out, false, kMdecOutCyclesPerWord, mdec_dma_read_ready, drain_mdec},
};

void advance_mdec(const MdecChannel& mdec, uint32_t cycles) {
    PacedTransfer& transfer = mdec.transfer;
    if (!transfer.active || !runs(mdec.channel)) {
        return;
    }
    if (!mdec.right_way()) {
        finish_paced(mdec.channel, transfer);
        return;
    }
    if (!mdec.ready()) {
        return;
    }
    transfer.budget += std::min(cycles, UINT32_MAX - transfer.budget);
    const uint32_t words = transfer.budget / mdec.cycles_per_word;
    if (words < std::min(transfer.remaining, kBurstWords)) {
        return;
    }
    const Transfer outer = begin_words(mdec.channel);
    const uint32_t moved = mdec.move(s.channels[mdec.channel], std::min(words, transfer.remaining));
    end_words(outer);
    transfer.budget -= moved * mdec.cycles_per_word;
    transfer.remaining -= moved;
    if (transfer.remaining == 0) {
        finish_paced(mdec.channel, transfer);
    }
}

uint32_t cycles_to_mdec_event(const MdecChannel& mdec) {
    const PacedTransfer& transfer = mdec.transfer;
    if (!transfer.active || transfer.remaining == 0 || !runs(mdec.channel)) {
        return kNever;
    }
    if (!mdec.right_way()) {
        return 1;
    }
    if (!mdec.ready()) {
        return kNever;
    }
    const uint32_t burst = std::min(transfer.remaining, kBurstWords) * mdec.cycles_per_word;
    return burst > transfer.budget ? burst - transfer.budget : 1;
}

// ---- Starting and cancelling ----

uint32_t transfer_words(uint32_t channel) {
    const Channel& ch = s.channels[channel];
    if (channel == DMA_CDROM && (ch.bcr & 0xFFFF) == 0) {
        return cdrom_dma_sector_word_count();
    }
    const uint32_t blocks = ch.sync() == SYNC_BLOCKS ? std::max(ch.bcr >> 16, 1u) : 1;
    return uint32_t(std::min<uint64_t>(uint64_t(block_words(ch.bcr)) * blocks, UINT32_MAX));
}

void start(uint32_t channel) {
    Channel& ch = s.channels[channel];
    if (!runs(channel)) {
        return;
    }
    ch.chcr &= ~kTrigger;
    const uint32_t words = transfer_words(channel);
    trace({.kind = DMA_TRACE_START,
           .channel = int32_t(channel),
           .words = words,
           .dicr_before = dicr_with_pending(),
           .i_stat_before = i_stat});
    event_ring_record_aux(EVENT_DMA_KICK, int(channel), ch.chcr);
    event_ring_record_aux(EVENT_ENQ, int(channel) + 1, words);

    if (words > kMaxWords) {
        char message[160];
        snprintf(message, sizeof message,
                 "DMA ch%d insane transfer length 0x%X words (MADR=0x%08X BCR=0x%08X CHCR=0x%08X)",
                 int(channel), words, ch.madr, ch.bcr, ch.chcr);
        psx_fatal_halt(message);
    }

    s_initiators[channel] = g_debug_last_store_pc;
    if (channel == DMA_GPU && ch.from_ram() && ch.sync() == SYNC_LIST) {
        start_list();
        return;
    }
    const Transfer outer = begin_words(channel);
    switch (channel) {
        case DMA_MDEC_IN:
            start_mdec(channel, s.mdec_in, words);
            break;
        case DMA_MDEC_OUT:
            start_mdec(channel, s.mdec_out, words);
            break;
        case DMA_GPU:
            start_gpu();
            break;
        case DMA_CDROM:
            start_cdrom(words);
            break;
        case DMA_SPU:
            start_spu(words);
            break;
        case DMA_PIO:
            start_pio(words);
            break;
        case DMA_CLEAR_TABLE:
            start_clear_table();
            break;
    }
    end_words(outer);
}

void cancel(uint32_t channel) {
    switch (channel) {
        case DMA_MDEC_IN:
            s.mdec_in = {};
            break;
        case DMA_MDEC_OUT:
            s.mdec_out = {};
            break;
        case DMA_GPU:
            if (s.walk.active) {
                dma_history_walk_cancel(&s.walk, s.channels[DMA_GPU].chcr);
                gpu_ws_end_linked_list();
                dma_gpu_ll_cancel(&s.walk);
            }
            break;
        case DMA_CDROM:
            dma_history_cdrom_end(false);
            s.cdrom = {};
            break;
    }
    s.ends[channel] = {};
}

// ---- Save state ----

// One list for size, writing and reading.
void pass_fields(SnapshotCursor& cursor, State& state) {
    for (Channel& ch : state.channels) {
        cursor.field(ch.madr);
        cursor.field(ch.bcr);
        cursor.field(ch.chcr);
    }
    cursor.field(state.dpcr);
    cursor.field(state.dicr);
    for (PacedTransfer* transfer : {&state.mdec_in, &state.mdec_out, &state.cdrom}) {
        cursor.field(transfer->active);
        cursor.field(transfer->started);
        cursor.field(transfer->total);
        cursor.field(transfer->remaining);
        cursor.field(transfer->budget);
        cursor.field(transfer->start);
    }
    DmaListWalk& walk = state.walk;
    for (uint8_t* field : {&walk.active, &walk.phase, &walk.emit, &walk.aborted}) {
        cursor.field(*field);
    }
    for (uint32_t* field : {&walk.start, &walk.node, &walk.next, &walk.words, &walk.word,
                            &walk.owed, &walk.nodes, &walk.max_nodes, &walk.steps}) {
        cursor.field(*field);
    }
    cursor.field(walk.rank);
    for (PendingEnd& end : state.ends) {
        cursor.field(end.active);
        cursor.field(end.words);
        cursor.field(end.cycles);
    }
}

bool parse(const void* data, uint32_t length, State& state) {
    if (!data || length != dma_snapshot_bytes()) {
        return false;
    }
    SnapshotCursor cursor = SnapshotCursor::reading(data, length);
    pass_fields(cursor, state);
    return cursor.good() && state.walk.word <= state.walk.words &&
           state.walk.phase <= DMA_LIST_EMIT;
}

}  // namespace

void dma_init() {
    s = {};
    s.dpcr = 0x07654321;
    std::fill_n(s_initiators, DMA_CHANNELS, 0u);
    s_hold = {};
    dma_history_reset();
}

uint32_t dma_get_dpcr() {
    return s.dpcr;
}

uint32_t dma_get_dicr() {
    return dicr_with_pending();
}

uint32_t dma_read(uint32_t address) {
    const uint32_t offset = address - kRegisters;
    if (offset == kDpcrOffset) {
        return s.dpcr;
    }
    if (offset == kDicrOffset) {
        return dicr_with_pending();
    }
    if (offset < kDpcrOffset && offset % 4 == 0) {
        const Channel& ch = s.channels[offset / 16];
        if (offset == 16 * DMA_GPU + 8) {
            dma_history_poll(s.walk.active);
        }
        const uint32_t registers[4] = {ch.madr, ch.bcr, ch.chcr, 0};
        return registers[offset % 16 / 4];
    }
    ++g_io_openbus_reads;
    return 0;
}

void dma_write(uint32_t address, uint32_t value) {
    dma_write_masked(address, value, UINT32_MAX);
}

void dma_write_masked(uint32_t address, uint32_t value, uint32_t mask) {
    const uint32_t offset = address - kRegisters;
    const auto merged = [=](uint32_t old) { return (old & ~mask) | (value & mask); };
    if (offset == kDpcrOffset) {
        s.dpcr = merged(s.dpcr);
    } else if (offset == kDicrOffset) {
        const uint32_t written = (merged(s.dicr) & kDicrWritable) | (s.dicr & kDicrFlags);
        const uint32_t dicr = dicr_with_pending(), irqs = i_stat;
        change_dicr(written & ~(value & mask & kDicrFlags));
        trace({.kind = DMA_TRACE_WRITE,
               .channel = -1,
               .address = address,
               .value = value,
               .mask = mask,
               .dicr_before = dicr,
               .i_stat_before = irqs});
    } else if (offset < kDpcrOffset && offset % 4 == 0) {
        const uint32_t channel = offset / 16;
        Channel& ch = s.channels[channel];
        switch (offset % 16) {
            case 0:
                ch.madr = merged(ch.madr);
                break;
            case 4:
                ch.bcr = merged(ch.bcr);
                break;
            case 8:
                ch.chcr = merged(ch.chcr);
                if (mask & kStarted) {
                    if (!(value & kStarted)) {
                        cancel(channel);
                    }
                    start(channel);
                }
                break;
        }
    } else {
        ++g_io_openbus_writes;
    }
}

void dma_advance(uint32_t cycles) {
    if (cycles == 0) {
        return;
    }
    for (const MdecChannel& mdec : kMdecChannels) {
        advance_mdec(mdec, cycles);
    }
    if (walk_runs()) {
        advance_walk(cycles);
    }
    advance_cdrom(cycles);
    for (uint32_t channel = 0; channel < DMA_CHANNELS; ++channel) {
        PendingEnd& end = s.ends[channel];
        if (end.active && cycles < end.cycles) {
            end.cycles -= cycles;
        } else if (end.active) {
            end = {};
            complete(channel);
        }
    }
}

uint32_t dma_cycles_to_internal_event() {
    uint32_t nearest = kNever;
    for (const MdecChannel& mdec : kMdecChannels) {
        nearest = std::min(nearest, cycles_to_mdec_event(mdec));
    }
    if (walk_runs()) {
        nearest = std::min(nearest, cycles_to_walk_event());
    }
    if (s.cdrom.active && s.cdrom.remaining > 0 && runs(DMA_CDROM)) {
        if (s.channels[DMA_CDROM].from_ram()) {
            nearest = 1;
        } else if (cdrom_dma_ready()) {
            nearest = std::min({nearest, s.cdrom.remaining, kBurstWords});
        }
    }
    for (const PendingEnd& end : s.ends) {
        if (end.active) {
            nearest = std::min(nearest, end.cycles);
        }
    }
    return nearest;
}

namespace {

uint32_t cycles_to_completion(bool (*counts)(uint32_t channel)) {
    uint32_t nearest = kNever;
    const auto consider = [&](uint32_t channel, uint32_t cycles) {
        if (counts(channel)) {
            nearest = std::min(nearest, cycles);
        }
    };
    const auto consider_paced = [&](uint32_t channel, const PacedTransfer& transfer) {
        if (transfer.active && transfer.remaining > 0) {
            consider(channel, transfer.remaining - std::min(transfer.remaining, transfer.budget));
        }
    };
    consider_paced(DMA_MDEC_IN, s.mdec_in);
    consider_paced(DMA_MDEC_OUT, s.mdec_out);
    consider_paced(DMA_CDROM, s.cdrom);
    if (s.walk.active) {
        consider(DMA_GPU, cycles_to_walk_event());
    }
    for (uint32_t channel = 0; channel < DMA_CHANNELS; ++channel) {
        if (s.ends[channel].active) {
            consider(channel, s.ends[channel].cycles);
        }
    }
    return nearest;
}

}  // namespace

uint32_t dma_cycles_to_irq(uint32_t irq_mask) {
    if (!(irq_mask >> IRQ_DMA & 1)) {
        return kNever;
    }
    return cycles_to_completion([](uint32_t) { return true; });
}

uint32_t dma_cycles_to_deliverable_irq(uint32_t irq_mask) {
    if (!(irq_mask >> IRQ_DMA & 1) || !(s.dicr & kDicrMasterEnable)) {
        return kNever;
    }
    return cycles_to_completion(
        [](uint32_t channel) { return (s.dicr >> (16 + channel) & 1) != 0; });
}

int dma_gpu_linked_list_active() {
    return s.walk.active;
}

int dma_cdrom_transfer_active() {
    return s.cdrom.active && runs(DMA_CDROM) && !s.channels[DMA_CDROM].from_ram();
}

int dma_host_cdrom_write(uint32_t address, const void* data, uint32_t bytes, int32_t sector) {
    const uint32_t first = ram_address(address);
    if ((address & 0x1FFFFFFF) >= PSX_RAM_CAPACITY || address % 4 || bytes % 4 ||
        (!data && bytes) || bytes > g_psx_ram_size - first) {
        return 0;
    }
    if (bytes == 0) {
        return 1;
    }
    if (may_hold_code(first)) {
        overlay_capture_before_dma(first, bytes);
    }
    const Transfer outer = begin_words(DMA_CDROM);
    for (uint32_t offset = 0; offset < bytes; offset += 4) {
        psx_write_word(first + offset,
                       load_le<uint32_t>(static_cast<const uint8_t*>(data) + offset));
    }
    end_words(outer);
    dirty_ram_mark_executable_range(first, bytes);
    if (may_hold_code(first)) {
        dma_history_log_disc_data(sector, first, bytes);
        overlay_capture_on_dma(first, bytes, g_psx_ram + first);
    }
    return 1;
}

uint32_t dma_snapshot_bytes() {
    static const uint32_t bytes = [] {
        SnapshotCursor cursor = SnapshotCursor::counting();
        State state = {};
        pass_fields(cursor, state);
        return uint32_t(cursor.count());
    }();
    return bytes;
}

int dma_snapshot_write(void* buffer) {
    SnapshotCursor cursor = SnapshotCursor::writing(buffer, dma_snapshot_bytes());
    pass_fields(cursor, s);
    return cursor.good();
}

int dma_snapshot_validate(const void* data, uint32_t length) {
    State state;
    return parse(data, length, state);
}

int dma_snapshot_read(const void* data, uint32_t length) {
    State state;
    if (!parse(data, length, state)) {
        return 0;
    }
    if (s.walk.active) {
        gpu_ws_end_linked_list();
    }
    s = state;
    s.cdrom.started = 0;
    if (s.walk.active) {
        gpu_ws_begin_linked_list();
        gpu_ws_prepass_linked_list(s.walk.start);
        gpu_ws_restore_linked_list_rank(s.walk.rank);
    }
    return 1;
}

void dma_debug_get_state(DmaDebugState* state) {
    *state = {.dpcr = s.dpcr, .dicr = dicr_with_pending(), .channels = {}};
    const PacedTransfer* paced[DMA_CHANNELS] = {&s.mdec_in, &s.mdec_out, nullptr, &s.cdrom};
    for (uint32_t i = 0; i < DMA_CHANNELS; ++i) {
        const Channel& ch = s.channels[i];
        const PendingEnd& end = s.ends[i];
        DmaChannelState& shown = state->channels[i];
        shown = {ch.madr, ch.bcr, ch.chcr, end.active, end.words, end.cycles};
        if (paced[i] && paced[i]->active) {
            shown.busy = 1;
            shown.words = paced[i]->remaining;
            shown.cycles = paced[i]->budget;
        } else if (i == DMA_GPU && s.walk.active) {
            shown.busy = 1;
            shown.words = s.walk.words - s.walk.word;
            shown.cycles = s.walk.owed;
        }
    }
}
