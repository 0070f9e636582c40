// Reads of a piece of RAM during one frame. While a watch is set, all loads go through the memory
// bus, which calls debug_server_trace_ram_read_watch (debug/hooks.h). Emulation thread only.
#pragma once

#include <cstdint>

enum { WATCHED_READS_KEPT = 400000 };  // the first ones; the rest is only counted

struct WatchedRead {
    uint64_t cycle;
    uint32_t offset;  // in RAM, of the word
    uint32_t value;
};

// RAM offsets from `first` up to `end`; none when there is nothing between them.
void read_watch_set_range(uint32_t first, uint32_t end);

// The frame to record, by s_frame_count; -1: none. Forgets what was recorded.
void read_watch_set_frame(int64_t frame);
int64_t read_watch_frame();

uint32_t read_watch_get(const WatchedRead** reads);  // returns how many
uint32_t read_watch_missed();
