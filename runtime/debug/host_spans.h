// Reads what host_span_end and host_frame_stamp (debug/hooks.h) have recorded: slow work on the
// host, and when frames were shown. Any thread.
#pragma once

#include <cstddef>
#include <cstdint>

#include "support/json_values.h"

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

// ---- Steps of the launch ----
//
// Times the steps between starting the program and the first guest instruction. A scope object
// lives as long as its step; scopes of one thread nest. The last 256 steps are kept for the debug
// server. Any thread.

namespace TessaruneV4 {

enum class HostLaunchStage {
    PROVIDER_COMMIT,
    RUNTIME_COMMIT,
    COMMIT,
    DISC_HASH,
    PREPARE_RESOURCES,
    MEDIA_PROVIDER,
    RESOLVE,
    OVERLAY_VERIFY,
    DERIVED_DISC,
    SAVE_STATE,
    BUILD_DISC_INDEX,
    OVERLAY_WORKER,
    OVERLAY_JOIN,
    PLUGIN_ACTIVATION,
    PLUGIN_CALLBACK,
    PROVIDER_NETPLAY_COMMIT
};

const char* host_launch_timing_stage_name(HostLaunchStage stage);

struct HostLaunchTimingRecord {
    uint64_t sequence;   // from 1
    uint64_t scope;      // from 1, in the order in which steps began
    uint64_t enclosing;  // scope of the step around it; 0: none
    uint64_t start_us, duration_us;
    HostLaunchStage stage;
    bool ok;
    bool labels_cut;
    char package[64], feature[64];

    void list_fields(uint64_t number, JsonObject& to) const;
};

class HostLaunchTimingScope {
  public:
    // Both labels are copied (63 characters count) and may be null.
    explicit HostLaunchTimingScope(HostLaunchStage stage, const char* package = nullptr,
                                   const char* feature = nullptr);
    ~HostLaunchTimingScope();
    HostLaunchTimingScope(const HostLaunchTimingScope&) = delete;
    HostLaunchTimingScope& operator=(const HostLaunchTimingScope&) = delete;

    // Without it the step counts as failed. Returns whether it was done.
    bool mark_ok(bool done = true) { return record_.ok = done; }

  private:
    HostLaunchTimingRecord record_;
};

// Copies the newest records, the oldest first. Returns how many; `total` counts all that ended,
// `overwritten` those that are not kept.
size_t host_launch_timing_snapshot(HostLaunchTimingRecord* records, size_t max, uint64_t* total,
                                   uint64_t* overwritten);

}  // namespace TessaruneV4
