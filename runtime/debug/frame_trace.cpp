#include "debug/frame_trace.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "debug/frame_trace_export.h"
#include "support/c_results.h"
#include "support/environment.h"

namespace {

constexpr uint32_t MAX_RECORDS = 4096, MIN_RECORDS = 64;

struct Settings {
    bool read, enabled;
    uint32_t capacity;  // a power of two
    uint64_t (*clock)();
} settings = {.capacity = 2048};

struct {
    uint64_t opened, committed, missing;
    uint64_t last_ms;
    bool any_published;
    uint64_t published_ms;
    char runtime[128];
    uint32_t target_period_us;
    bool open;
    FrameTraceRecord record;  // while it is open
} s;

FrameTraceRecord s_ring[MAX_RECORDS];

FrameTraceRecord& slot_of(uint64_t seq) {
    return s_ring[(seq - 1) % settings.capacity];
}

bool enabled() {
    if (!settings.read) {
        psx_frame_trace_configure_from_env();
    }
    return settings.enabled;
}

void add_up(uint32_t& sum, uint32_t value) {
    sum = value > UINT32_MAX - sum ? UINT32_MAX : sum + value;
}

bool is_eye(int eye) {
    return eye == 0 || eye == 1;
}

}  // namespace

void psx_frame_trace_configure_from_env() {
    settings.read = true;
    settings.enabled = environment_switch("PSX_FRAME_TRACE").value_or(false);
    if (const uint32_t records = environment_word("PSX_FRAME_TRACE_CAP", 0);
        records >= MIN_RECORDS) {
        settings.capacity = std::bit_ceil(std::min(records, MAX_RECORDS));
    }
}

void psx_frame_trace_set_enabled(int on) {
    enabled();
    settings.enabled = on != 0;
}

int psx_frame_trace_enabled() {
    return enabled();
}

void psx_frame_trace_set_clock(uint64_t (*milliseconds)()) {
    settings.clock = milliseconds;
}

void psx_frame_trace_reset() {
    s = {};
}

void psx_frame_trace_session(const char* runtime, uint32_t period_us) {
    if (enabled()) {
        s.target_period_us = period_us;
        if (runtime) {
            copy_text(s.runtime, runtime);
        }
    }
}

int psx_frame_trace_open() {
    if (!enabled() || s.open) {
        return 0;
    }
    s.last_ms = std::max(s.last_ms, settings.clock ? settings.clock() : 0);
    s.record = {.seq = ++s.opened, .open_ms = s.last_ms, .eye_failed = -1};
    s.open = true;
    return 1;
}

void psx_frame_trace_add(int stage, uint32_t microseconds) {
    if (s.open && stage >= 0 && stage < FRAME_STAGE_COUNT) {
        add_up(s.record.stage_us[stage], microseconds);
    }
}

void psx_frame_trace_ids(uint64_t guest_frame, uint64_t guest_cycle) {
    if (s.open) {
        s.record.guest_frame = guest_frame;
        s.record.guest_cycle = guest_cycle;
    }
}

void psx_frame_trace_attempt(uint64_t attempt, uint32_t shed, uint32_t shed_ms) {
    if (s.open) {
        s.record.attempt = attempt;
        s.record.shed = shed;
        s.record.shed_ms = shed_ms;
        s.record.flags |= shed ? FRAME_FLAG_SHED : 0;
    }
}

void psx_frame_trace_result(int ok, uint64_t pair_id, int eye_failed, const char* failure) {
    if (!s.open) {
        return;
    }
    s.record.pair_id = pair_id;
    s.record.eye_failed = std::max(eye_failed, -1);
    if (ok) {
        s.record.flags |= FRAME_FLAG_PUBLISHED;
        s.record.source = 1;
    } else {
        s.record.flags |= FRAME_FLAG_STALE;
        if (failure && *failure) {
            s.record.flags |= FRAME_FLAG_FAILED;
            copy_text(s.record.failure, failure);
        }
    }
}

void psx_frame_trace_source(int source) {
    if (s.open && s.record.source == 0) {
        s.record.source = uint8_t(source);
    }
}

void psx_frame_trace_draw(int eye, uint32_t primitives, uint32_t textured) {
    if (s.open && is_eye(eye)) {
        s.record.prims = s.record.eye_prims[eye] = primitives;
        s.record.tex_prims = s.record.eye_tex_prims[eye] = textured;
    }
}

void psx_frame_trace_eye_cycles(int eye, uint32_t guest_cycles) {
    if (s.open && is_eye(eye)) {
        s.record.eye_cycles[eye] = guest_cycles;
    }
}

void psx_frame_trace_gpu(uint64_t texture_bytes, uint32_t vram_leaks) {
    if (s.open) {
        s.record.tex_bytes += texture_bytes;
        add_up(s.record.vram_leaks, vram_leaks);
    }
}

void psx_frame_trace_xr_cadence(uint32_t display_delta_us, int fresh) {
    if (s.open) {
        s.record.xr_display_delta_us = display_delta_us;
        s.record.xr_submit_fresh = fresh != 0;
        s.record.flags |= fresh ? 0 : FRAME_FLAG_XR_REPEAT;
    }
}

void psx_frame_trace_flag(uint32_t flags) {
    if (s.open) {
        s.record.flags |= flags;
    }
}

void psx_frame_trace_note(const char* text) {
    if (s.open && text) {
        copy_text(s.record.note, text);
    }
}

void psx_frame_trace_io(const char* text) {
    psx_frame_trace_flag(FRAME_FLAG_IO);
    psx_frame_trace_note(text);
}

void psx_frame_trace_commit() {
    if (!s.open) {
        return;
    }
    FrameTraceRecord& record = s.record;
    const bool timed =
        std::ranges::any_of(record.stage_us, [](uint32_t time) { return time != 0; });
    if (!timed && !(record.flags & FRAME_FLAG_SHED)) {
        s.missing++;
        record.flags |= FRAME_FLAG_NO_TELEMETRY;
    }
    if (record.flags & FRAME_FLAG_PUBLISHED) {
        s.any_published = true;
        s.published_ms = record.open_ms;
    } else if (s.any_published) {
        record.pair_age_ms = record.open_ms - s.published_ms;
    }
    slot_of(record.seq) = record;
    s.committed++;
    s.open = false;
}

FrameTraceSummary psx_frame_trace_summary() {
    return {.capacity = settings.capacity,
            .committed = s.committed,
            .dropped = s.committed - std::min<uint64_t>(s.committed, settings.capacity),
            .missing = s.missing,
            .runtime = s.runtime,
            .target_period_us = s.target_period_us};
}

const FrameTraceRecord* psx_frame_trace_get(uint64_t seq) {
    const bool kept = seq > psx_frame_trace_summary().dropped && seq <= s.committed;
    return kept ? &slot_of(seq) : nullptr;
}
