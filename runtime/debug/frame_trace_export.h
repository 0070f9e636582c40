// Reads the records of debug/frame_trace.h, and writes them as JSON, as a table, or as a trace that
// Chrome's viewer shows. Emulation thread only.
#pragma once

#include <stdint.h>

#include "debug/frame_trace.h"

typedef struct FrameTraceRecord {
    uint64_t seq;  // from 1
    uint64_t open_ms;
    uint64_t guest_frame, guest_cycle;
    uint64_t attempt, pair_id;
    uint64_t pair_age_ms;  // since the last published one
    uint64_t tex_bytes;
    uint32_t stage_us[FRAME_STAGE_COUNT];
    uint32_t shed, shed_ms;
    uint32_t prims, tex_prims;  // of the eye drawn last
    uint32_t eye_prims[2], eye_tex_prims[2], eye_cycles[2];
    uint32_t vram_leaks;
    uint32_t xr_display_delta_us;
    uint32_t flags;  // FRAME_FLAG_...
    int32_t eye_failed;
    uint8_t source;
    uint8_t xr_submit_fresh;
    char note[24], failure[24];
} FrameTraceRecord;

typedef struct FrameTraceSummary {
    uint32_t capacity;
    uint64_t committed, dropped;
    uint64_t missing;  // committed without any time
    const char* runtime;
    uint32_t target_period_us;
} FrameTraceSummary;

PSX_C_BEGIN

FrameTraceSummary psx_frame_trace_summary(void);
uint32_t psx_frame_trace_read(FrameTraceRecord* records, uint32_t max);  // the newest, oldest first
const FrameTraceRecord* psx_frame_trace_get(uint64_t seq);               // null: not kept
const char* psx_frame_trace_stage_name(int stage);

// The newest `max` records, 0 for all. Each returns the length of the whole text, of which the
// buffer gets what fits; without a buffer they only measure.
int psx_frame_trace_to_json(char* text, int size, uint32_t max);
int psx_frame_trace_to_csv(char* text, int size, uint32_t max);
int psx_frame_trace_to_chrome_json(char* text, int size, uint32_t max);

PSX_C_END
