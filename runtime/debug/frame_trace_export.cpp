#include "debug/frame_trace_export.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "support/c_results.h"
#include "support/json_text.h"

namespace {

using Record = FrameTraceRecord;

constexpr const char* STAGES[FRAME_STAGE_COUNT] = {
    "guest_sim",     "pair_total",     "eye_begin_l", "eye_guest_l",   "eye_end_l",
    "eye_restore_l", "eye_begin_r",    "eye_guest_r", "eye_end_r",     "eye_restore_r",
    "xr_wait_frame", "xr_begin_frame", "xr_acquire",  "xr_wait_image", "xr_copy",
    "xr_release",    "xr_end_frame",   "pose_age",    "hud_capture",   "hud_draw",
    "hud_readback",  "game_env",       "game_world",  "game_text",     "game_traverse",
    "game_icon",     "game_submit",    "game_laser",  "game_select"};

constexpr const char* FLAGS[] = {"published",       "stale",    "shed", "failed",
                                 "xr_empty",        "scene",    "io",   "no_telemetry",
                                 "baseline_reused", "xr_repeat"};

// The numbers of a record in their order. Table and JSON put the flags at different places between
// these groups.
template <typename Write>
void write_identity(const Record& r, Write write) {
    write("seq", r.seq);
    write("open_ms", r.open_ms);
    write("guest_frame", r.guest_frame);
    write("guest_cycle", r.guest_cycle);
    write("attempt", r.attempt);
    write("pair_id", r.pair_id);
    write("pair_age_ms", r.pair_age_ms);
    write("source", r.source);
    write("eye_failed", r.eye_failed);
}

template <typename Write>
void write_work(const Record& r, const char* shed_ms, Write write) {
    write("shed", r.shed);
    write(shed_ms, r.shed_ms);
    write("prims", r.prims);
    write("tex_prims", r.tex_prims);
    write("prims_l", r.eye_prims[0]);
    write("prims_r", r.eye_prims[1]);
    write("tex_prims_l", r.eye_tex_prims[0]);
    write("tex_prims_r", r.eye_tex_prims[1]);
    write("cycles_l", r.eye_cycles[0]);
    write("cycles_r", r.eye_cycles[1]);
    write("vram_leaks", r.vram_leaks);
    write("tex_bytes", r.tex_bytes);
}

template <typename Write>
void write_display(const Record& r, Write write) {
    write("xr_display_delta_us", r.xr_display_delta_us);
    write("xr_submit_fresh", r.xr_submit_fresh);
}

std::string flag_names(uint32_t flags) {
    std::string names;
    for (size_t bit = 0; bit < std::size(FLAGS); bit++) {
        if (flags >> bit & 1) {
            names += names.empty() ? "" : "|";
            names += FLAGS[bit];
        }
    }
    return names;
}

std::string json_quoted(const char* text) {
    return '"' + json_escaped(text) + '"';
}

std::string csv_quoted(const char* text) {
    std::string quoted = "\"";
    for (; *text; text++) {
        quoted += *text;
        quoted += *text == '"' ? "\"" : "";
    }
    return quoted + '"';
}

// Calls `write` for each of the newest records.
template <typename Write>
void for_newest(uint32_t max, Write write) {
    const FrameTraceSummary trace = psx_frame_trace_summary();
    const uint64_t kept = trace.committed - trace.dropped;
    const uint64_t count = max ? std::min<uint64_t>(max, kept) : kept;
    for (uint64_t seq = trace.committed - count + 1; seq <= trace.committed; seq++) {
        if (const Record* record = psx_frame_trace_get(seq)) {
            write(*record);
        }
    }
}

int put(char* text, int size, const std::string& whole) {
    copy_text(text, size, whole);
    return int(whole.size());
}

std::string json_record(const Record& record) {
    std::string json = "{";
    const auto member = [&](const char* name, auto value) {
        json += '"' + std::string(name) + "\":" + std::to_string(value) + ',';
    };
    write_identity(record, member);
    write_work(record, "shed_ms", member);
    member("flags", record.flags);
    write_display(record, member);
    json += "\"failure\":" + json_quoted(record.failure) + ",\"note\":" + json_quoted(record.note) +
            ",\"stages_us\":{";
    for (int stage = 0; stage < FRAME_STAGE_COUNT; stage++) {
        member(STAGES[stage], record.stage_us[stage]);
    }
    json.back() = '}';
    return json + '}';
}

// One event for each stage that took time, end to end: only their lengths are known.
void write_chrome_events(std::string& json, const Record& record) {
    uint64_t start_us = record.open_ms * 1000;
    for (int stage = 0; stage < FRAME_STAGE_COUNT; stage++) {
        const uint32_t duration = record.stage_us[stage];
        if (duration == 0) {
            continue;
        }
        json += std::string(json.back() == '[' ? "" : ",") + "{\"name\":\"" + STAGES[stage] +
                "\",\"ph\":\"X\",\"ts\":" + std::to_string(start_us) +
                ",\"dur\":" + std::to_string(duration) +
                ",\"pid\":1,\"tid\":1,\"args\":{\"seq\":" + std::to_string(record.seq) +
                ",\"attempt\":" + std::to_string(record.attempt) +
                ",\"pair_id\":" + std::to_string(record.pair_id) + ",\"flags\":\"" +
                flag_names(record.flags) + "\"}}";
        start_us += duration;
    }
}

}  // namespace

const char* psx_frame_trace_stage_name(int stage) {
    return stage >= 0 && stage < FRAME_STAGE_COUNT ? STAGES[stage] : "?";
}

uint32_t psx_frame_trace_read(FrameTraceRecord* records, uint32_t max) {
    uint32_t count = 0;
    if (records && max) {
        for_newest(max, [&](const Record& record) { records[count++] = record; });
    }
    return count;
}

int psx_frame_trace_to_json(char* text, int size, uint32_t max) {
    const FrameTraceSummary trace = psx_frame_trace_summary();
    std::string json = "{\"enabled\":" + std::to_string(psx_frame_trace_enabled()) +
                       ",\"capacity\":" + std::to_string(trace.capacity) +
                       ",\"count\":" + std::to_string(trace.committed) +
                       ",\"dropped\":" + std::to_string(trace.dropped) +
                       ",\"missing\":" + std::to_string(trace.missing) +
                       ",\"runtime\":" + json_quoted(trace.runtime) +
                       ",\"target_period_us\":" + std::to_string(trace.target_period_us) +
                       ",\"records\":[";
    for_newest(max, [&](const Record& record) {
        json += (json.back() == '[' ? "" : ",") + json_record(record);
    });
    return put(text, size, json + "]}");
}

int psx_frame_trace_to_csv(char* text, int size, uint32_t max) {
    std::string csv;
    const auto name = [&](const char* column, auto) { csv += column + std::string(","); };
    const auto number = [&](const char*, auto value) { csv += std::to_string(value) + ','; };
    const auto write_row = [&](const Record& record, const std::string& flags, auto write) {
        write_identity(record, write);
        csv += flags + ',';
        write_work(record, "streak_ms", write);
        write_display(record, write);
        for (int stage = 0; stage < FRAME_STAGE_COUNT; stage++) {
            write(STAGES[stage], record.stage_us[stage]);
        }
    };
    write_row({}, "flags", name);
    csv += "failure,note\n";
    for_newest(max, [&](const Record& record) {
        write_row(record, csv_quoted(flag_names(record.flags).c_str()), number);
        csv += csv_quoted(record.failure) + ',' + csv_quoted(record.note) + '\n';
    });
    return put(text, size, csv);
}

int psx_frame_trace_to_chrome_json(char* text, int size, uint32_t max) {
    std::string json = "{\"traceEvents\":[";
    for_newest(max, [&](const Record& record) { write_chrome_events(json, record); });
    return put(text, size, json + "]}");
}
