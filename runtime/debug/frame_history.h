// The state in which each of the last ten minutes' frames ended, for freeze dumps and the debug
// server. Off until armed, and without memory until then. debug_server_record_frame in
// debug/hooks.h fills it. Emulation thread only.
#pragma once

#include <cstdint>

#include "debug/report_file.h"

inline constexpr uint32_t FRAMES_KEPT = 36000;
inline constexpr int FRAME_SNAPSHOTS = 4, FRAME_SNAPSHOT_BYTES = 128;

// A piece of guest memory as the frame left it.
struct FrameSnapshot {
    uint32_t address;  // 0: none
    uint8_t bytes[FRAME_SNAPSHOT_BYTES];
};

// When the game last went on from a saved state.
extern uint64_t g_state_loaded_frame;

// Which pieces every frame from now on keeps; 0: none.
extern uint32_t g_frame_snapshot_addresses[FRAME_SNAPSHOTS];

struct FrameRecord {
    uint32_t frame;  // its s_frame_count
    bool recorded;
    uint64_t cycle;  // guest time at its end
    uint32_t gpr[32], hi, lo;
    uint32_t sr, cause, epc;
    uint32_t i_stat, i_mask;
    uint16_t display_x, display_y, display_width, display_height;
    bool display_off;
    uint16_t pad;  // buttons of the first port, active low
    uint16_t sio_stat, sio_ctrl;
    FrameSnapshot snapshots[FRAME_SNAPSHOTS];
};

bool frame_history_arm();     // false without memory
void frame_history_disarm();  // also forgets the records

// Null when the frame was not recorded or is overwritten.
const FrameRecord* frame_history_get(uint64_t frame);

// The newest `max` frames as a JSON array. Async-signal-safe.
void write_frame_history(ReportFile& file, uint32_t max);
