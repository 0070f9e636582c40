#include "debug/read_watch.h"

#include "core/time/cycles.h"
#include "core/time/frame_count.h"
#include "debug/hooks.h"

namespace {

struct {
    uint32_t first, end;
    int64_t frame = -1;
    uint32_t count, missed;
    WatchedRead reads[WATCHED_READS_KEPT];
} s;

void record(uint32_t offset, uint32_t value) {
    if (offset < s.first || offset >= s.end || s.frame < 0 || uint64_t(s.frame) != s_frame_count) {
        return;
    }
    if (s.count < WATCHED_READS_KEPT) {
        s.reads[s.count++] = {psx_get_cycle_count(), offset, value};
    } else {
        s.missed++;
    }
}

}  // namespace

void debug_server_trace_ram_read_watch(uint32_t offset, uint32_t value) {
    if (g_ram_read_watch_active & READ_WATCH_RANGE) {
        record(offset, value);
    }
    if (g_ram_read_watch_active & READ_WATCH_PARITY) {
        parity_trace_note_read(offset, value);
    }
}

void read_watch_set_range(uint32_t first, uint32_t end) {
    s.first = first;
    s.end = end;
    g_ram_read_watch_active &= ~READ_WATCH_RANGE;
    g_ram_read_watch_active |= first < end ? READ_WATCH_RANGE : 0;
}

void read_watch_set_frame(int64_t frame) {
    s.frame = frame;
    s.count = s.missed = 0;
}

int64_t read_watch_frame() {
    return s.frame;
}

uint32_t read_watch_get(const WatchedRead** reads) {
    *reads = s.reads;
    return s.count;
}

uint32_t read_watch_missed() {
    return s.missed;
}
