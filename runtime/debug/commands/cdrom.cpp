// The CD-ROM drive: where it stands, and everything that went through its ports.
#include "cdrom/cdrom_trace.h"

#include <vector>

#include "debug/commands/command.h"

namespace {

void handle_cdrom_state(const char*, Reply& reply) {
    CdromDebugState s;
    cdrom_debug_snapshot(&s);
    reply.add({{"seq", s.trace_count},
               {"has_disc", s.has_disc},
               {"index", s.index},
               {"stat", hex(s.status, 2)},
               {"request", hex(s.request, 2)},
               {"irq_enable", hex(s.irq_enable, 2)},
               {"irq_flag", hex(s.irq_flag, 2)},
               {"mode", hex(s.mode, 2)},
               {"param_count", s.param_count},
               {"response_read", s.response_pos},
               {"response_count", s.response_count},
               {"sector_available", s.data_waits},
               {"sector_read_pos", s.data_pos},
               {"sector_size", s.data_length},
               {"reading", s.reading},
               {"read_msf", list({s.read_minute, s.read_second, s.read_frame})},
               {"read_cmd", hex(s.read_command, 2)},
               {"read_delay", s.sector_countdown},
               {"read_hold_cycles", s.consumer_wait_cycles},
               {"read_hold_events", s.consumer_waits},
               {"int1_pended", s.deferred},
               {"int1_lost", s.lost},
               {"int1_pending_now", s.dataready_deferred},
               {"accel_consumer_waits", s.consumer_waits},
               {"accel_consumer_wait_cycles", s.consumer_wait_cycles},
               {"ring_starved", s.empty_reads},
               {"ring_dropped", s.ring_overruns},
               {"filter_file", s.filter_file},
               {"filter_channel", s.filter_channel},
               {"muted", s.muted},
               {"seek_msf", list({s.setloc_minute, s.setloc_second, s.setloc_frame})},
               {"pending", object({{"cmd", hex(s.pending_command, 2)},
                                   {"active", s.pending},
                                   {"delay", s.pending_cycles},
                                   {"phase", s.pending_armed}})},
               {"last_sector", object({{"lba", s.delivered_lba},
                                       {"size", s.last_length},
                                       {"frame", s.last_frame},
                                       {"mode", hex(s.last_drive_mode, 2)},
                                       {"have_raw", s.last_has_header}})},
               {"i_stat", hex(uint32_t(s.i_stat))}});
}

void handle_cdrom_sector_dump(const char* request, Reply& reply) {
    constexpr int LONGEST_SECTOR = 2340;
    const int offset = std::max(json_get_int(request, "offset", 0), 0);
    std::vector<uint8_t> bytes(size_t(json_get_count(request, "len", 128, 1, LONGEST_SECTOR)));
    CdromLastSector s;
    const int copied = cdrom_debug_copy_last_sector(offset, int(bytes.size()), bytes.data(), &s);
    reply.add(
        {{"current",
          object({{"available", s.data_waits}, {"read_pos", s.data_pos}, {"size", s.data_length}})},
         {"last", object({{"lba", s.lba},
                          {"size", s.length},
                          {"frame", s.frame},
                          {"mode", hex(s.drive_mode, 2)},
                          {"have_raw", s.has_header}})},
         {"offset", offset},
         {"len", copied},
         {"hex", hex_text(bytes.data(), size_t(copied))}});
}

// ---- Histories ----

void handle_cdrom_sector_history(const char* request, Reply& reply) {
    const CdromSectorEntry* ring;
    const uint64_t total = cdrom_debug_get_sector_history(&ring);
    const uint64_t oldest = newest_from(total, CDROM_SECTOR_ENTRIES, CDROM_SECTOR_ENTRIES);
    const uint32_t count = uint32_t(json_get_count(request, "count", 64, 1, CDROM_SECTOR_ENTRIES));
    const auto lba = json_get_hex(request, "lba");
    reply.add({{"total", total}, {"oldest", oldest}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = total; i-- > oldest && entries.count() < count;) {
        const CdromSectorEntry& e = ring[i % CDROM_SECTOR_ENTRIES];
        if (lba && int32_t(*lba) != e.lba) {
            continue;
        }
        entries.add({{"seq", e.sequence},
                     {"lba", e.lba},
                     {"size", e.size},
                     {"frame", e.frame},
                     {"mode", hex(e.drive_mode, 2)},
                     {"have_raw", e.has_header},
                     {"raw_mode", e.sector_mode},
                     {"xa_file", e.subheader[0]},
                     {"xa_channel", e.subheader[1]},
                     {"xa_submode", hex(e.subheader[2], 2)},
                     {"xa_coding", hex(e.subheader[3], 2)},
                     {"data_delivered", e.placed},
                     {"xa_audio_delivered", e.played},
                     {"skip_reason", int(e.consumed && !e.played)},
                     {"bytes_len", e.captured},
                     {"hex", hex_text(e.bytes, e.captured)}});
    }
    entries.end("emitted");
}

void handle_cdrom_command_history(const char* request, Reply& reply) {
    const CdromCommandEntry* ring;
    const uint64_t total = cdrom_debug_get_command_history(&ring);
    const uint64_t oldest = newest_from(total, CDROM_COMMAND_ENTRIES, CDROM_COMMAND_ENTRIES);
    const uint32_t count =
        uint32_t(json_get_count(request, "count", 128, 1, CDROM_COMMAND_ENTRIES));
    const FrameWindow frames = json_get_frames(request);
    reply.add({{"total", total}, {"oldest", oldest}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = total; i-- > oldest && entries.count() < count;) {
        const CdromCommandEntry& e = ring[i % CDROM_COMMAND_ENTRIES];
        if (!frames.holds(e.frame)) {
            continue;
        }
        entries.add({{"seq", e.sequence},
                     {"cycle", e.cycle},
                     {"frame", e.frame},
                     {"kind", e.kind == 'C'   ? "exec"
                              : e.kind == 'Q' ? "queued"
                                              : "unknown"},
                     {"cmd", hex(e.command, 2)},
                     {"param_count", e.param_count},
                     {"params", hex_bytes(e.params, std::min<size_t>(e.param_count, 16))},
                     {"stat", hex(e.status, 2)},
                     {"request", hex(e.request, 2)},
                     {"irq_enable", hex(e.irq_enable, 2)},
                     {"irq_flag", hex(e.irq_flag, 2)},
                     {"mode", hex(e.mode, 2)},
                     {"seek_msf", list({e.setloc_minute, e.setloc_second, e.setloc_frame})},
                     {"read_msf", list({e.read_minute, e.read_second, e.read_frame})},
                     {"read_cmd", hex(e.read_command, 2)},
                     {"reading", e.reading},
                     {"pending_cmd", hex(e.pending_command, 2)},
                     {"pending", e.pending},
                     {"queued_cmd", hex(e.queued_command, 2)},
                     {"queued", e.queued},
                     {"func", hex(e.function)},
                     {"pc", hex(e.store_pc)},
                     {"i_stat", hex(e.i_stat)},
                     {"response", hex_bytes(e.response, std::min<size_t>(e.response_count, 16))}});
    }
    entries.end("emitted");
}

const char* event_name(char kind) {
    static constexpr struct {
        char kind;
        const char* name;
    } NAMES[] = {
        {'A', "xa_audio"}, {'C', "cmd"},         {'D', "dma"},        {'F', "fire_irq"},
        {'I', "set_irq"},  {'N', "init"},        {'O', "overwrite"},  {'P', "int1_lost"},
        {'R', "read"},     {'S', "sector"},      {'W', "write"},      {'X', "xa_unsupported"},
        {'a', "xa_skip"},  {'d', "cdda_sector"}, {'f', "irq_masked"}, {'s', "sector_skip"}};
    for (const auto& one : NAMES) {
        if (one.kind == kind) {
            return one.name;
        }
    }
    return "unknown";
}

void handle_cdrom_trace_dump(const char* request, Reply& reply) {
    const CdromTraceEntry* ring;
    const uint64_t total = cdrom_debug_get_trace(&ring);
    const int count = json_get_count(request, "count", 256, 1, CDROM_TRACE_ENTRIES);
    const FrameWindow frames = json_get_frames(request);
    reply.add({{"total", total},
               {"oldest", newest_from(total, CDROM_TRACE_ENTRIES, CDROM_TRACE_ENTRIES)}});
    ReplyList entries(reply, "entries");
    for (uint64_t i = newest_from(total, CDROM_TRACE_ENTRIES, uint64_t(count)); i < total; i++) {
        const CdromTraceEntry& e = ring[i % CDROM_TRACE_ENTRIES];
        if (!frames.holds(e.frame)) {
            continue;
        }
        entries.add({{"seq", e.sequence},
                     {"kind", event_name(e.kind)},
                     {"addr", hex(e.argument)},
                     {"val", hex(e.value)},
                     {"w", e.extra},
                     {"func", hex(e.function)},
                     {"pc", hex(e.store_pc)},
                     {"frame", e.frame},
                     {"i_stat", hex(e.i_stat)},
                     {"index", e.index},
                     {"stat", hex(e.status, 2)},
                     {"request", hex(e.request, 2)},
                     {"irq_enable", hex(e.irq_enable, 2)},
                     {"irq_flag", hex(e.irq_flag, 2)},
                     {"mode", hex(e.mode, 2)},
                     {"param", e.param_count},
                     {"resp_read", e.response_pos},
                     {"resp_count", e.response_count},
                     {"sector_avail", e.data_waits},
                     {"sector_pos", e.data_pos},
                     {"sector_size", e.data_length},
                     {"pending_cmd", hex(e.pending_command, 2)},
                     {"pending", e.pending},
                     {"pending_delay", e.pending_cycles},
                     {"reading", e.reading},
                     {"read_cmd", hex(e.read_command, 2)},
                     {"read_delay", e.sector_countdown}});
    }
    entries.end("emitted");
}

void handle_cdrom_timing_dump(const char* request, Reply& reply) {
    const int count = json_get_count(request, "tail", 1024, 1, CDROM_TIMING_RECORDS);
    const int lowest = json_get_int(request, "lba_lo", -1);
    const int highest = json_get_int(request, "lba_hi", -1);
    const uint64_t total = cdrom_timing_total();
    reply.add({{"total", total}});
    ReplyList entries(reply, "entries");
    CdromTimingRecord r;
    for (uint64_t i = newest_from(total, CDROM_TIMING_RECORDS, uint64_t(count)); i < total; i++) {
        if (!cdrom_timing_record(i, &r) || (lowest >= 0 && r.lba < lowest) ||
            (highest >= 0 && r.lba > highest)) {
            continue;
        }
        const auto is = [&r](int flag) { return int((r.flags & flag) != 0); };
        entries.add({{"seq", r.sequence},
                     {"lba", r.lba},
                     {"frame", r.frame},
                     {"due", r.scheduled},
                     {"buffer", r.actual},
                     {"irq_arm", r.stored},
                     {"intc", r.raised},
                     {"data", is(CDROM_TIMING_DATA)},
                     {"dma", is(CDROM_TIMING_DMA)},
                     {"pended", is(CDROM_TIMING_DEFERRED)},
                     {"lost", is(CDROM_TIMING_LOST)},
                     {"irq_armed", is(CDROM_TIMING_STORED)},
                     {"intc_seen", is(CDROM_TIMING_RAISED)}});
    }
}

constexpr Command ROWS[] = {
    {"cdrom_state", "fields", handle_cdrom_state, SECTION_CDROM},
    {"cdrom_sector_dump", "offset len", handle_cdrom_sector_dump},
    {"cdrom_sector_history", "count lba", handle_cdrom_sector_history},
    {"cdrom_sector_history_clear", "",
     [](const char*, Reply&) { cdrom_debug_clear_sector_history(); }},
    {"cdrom_command_history", "count frame_lo frame_hi", handle_cdrom_command_history},
    {"cdrom_command_history_clear", "",
     [](const char*, Reply&) { cdrom_debug_clear_command_history(); }},
    {"cdrom_trace_dump", "count frame_lo frame_hi", handle_cdrom_trace_dump},
    {"cdrom_trace_clear", "", [](const char*, Reply&) { cdrom_debug_clear_trace(); }},
    {"cdrom_timing_dump", "tail lba_lo lba_hi", handle_cdrom_timing_dump},
};

}  // namespace

const CommandFamily CDROM_COMMANDS = ROWS;
