// Reads what host_span_end and host_frame_stamp (debug/hooks.h) have recorded: slow work on the
// host, and when frames were shown. Any thread.
#pragma once

#include <stdint.h>

enum { HOST_SPANS_KEPT = 65536, HOST_FRAMES_KEPT = 131072 };

typedef struct HostSpan {
    uint64_t start_us;
    uint32_t duration_us;
    uint32_t frame;    // during which it was recorded
    int32_t value;     // depends on the kind
    uint16_t kind;     // HOST_SPAN_...
    uint16_t on_main;  // by the thread that presents
} HostSpan;

typedef struct HostFrameStamp {
    uint64_t time_us;
    uint32_t frame;
    uint32_t interpreted_instructions, overlay_dispatches;
    uint32_t page_faults;       // of the process so far
    uint32_t blocks_read_half;  // blocks read from disks so far, halved
} HostFrameStamp;

uint64_t host_clock_us(void);  // since the first reading

// 0 for records that are overwritten, not written yet, or being written.
uint64_t host_span_total(void);
int host_span_get(uint64_t index, HostSpan* span);
const char* host_span_kind_name(int kind);

uint64_t host_frame_stamp_total(void);
int host_frame_stamp_get(uint64_t index, HostFrameStamp* stamp);
