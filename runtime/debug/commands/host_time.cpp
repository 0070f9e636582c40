// Where the host's time goes: slow work, and when frames were shown.
#include "debug/host_spans.h"

#include "debug/commands/command.h"

namespace {

// From the record that the client names, if it is still kept.
uint64_t first_record(const char* request, uint64_t oldest) {
    const int from = json_get_int(request, "from", -1);
    return from >= 0 && uint64_t(from) >= oldest ? uint64_t(from) : oldest;
}

void handle_host_span_ring(const char* request, Reply& reply) {
    const uint64_t total = host_span_total();
    const uint64_t oldest = total - std::min<uint64_t>(total, HOST_SPANS_KEPT);
    const uint32_t most = uint32_t(json_get_count(request, "n", 4096, 1, HOST_SPANS_KEPT));
    reply.add({{"total", total}, {"oldest", oldest}, {"now_us", host_clock_us()}});
    ReplyList events(reply, "events");
    HostSpan e;
    for (uint64_t i = first_record(request, oldest); i < total && events.count() < most; i++) {
        if (host_span_get(i, &e)) {
            events.add(list({i, host_span_kind_name(e.kind), e.start_us, e.duration_us, e.frame,
                             e.on_main, e.value}));
        }
    }
}

void handle_frame_wall_ring(const char* request, Reply& reply) {
    constexpr int STRIDE = 6;
    const uint64_t total = host_frame_stamp_total();
    const uint64_t oldest = total - std::min<uint64_t>(total, HOST_FRAMES_KEPT);
    const uint64_t first = first_record(request, oldest);
    const uint32_t most = uint32_t(json_get_count(request, "n", 20000, 1, HOST_FRAMES_KEPT));
    reply.add({{"total", total},
               {"oldest", oldest},
               {"from", first},
               {"now_us", host_clock_us()},
               {"stride", STRIDE}});
    ReplyList numbers(reply, "f");
    HostFrameStamp e;
    for (uint64_t i = first; i < total && numbers.count() < most * STRIDE; i++) {
        if (host_frame_stamp_get(i, &e)) {
            for (const Value& value :
                 {Value(e.frame), Value(e.time_us), Value(e.interpreted_instructions),
                  Value(e.overlay_dispatches), Value(e.page_faults), Value(e.blocks_read_half)}) {
                numbers.add(value);
            }
        }
    }
}

constexpr Command ROWS[] = {
    {"host_span_ring", "from n", handle_host_span_ring},
    {"frame_wall_ring", "from n", handle_frame_wall_ring},
    // Nothing samples the host's program counter; phase_hot tells which guest code is busy.
    always("host_profile", "since frames frame_lo frame_hi pass top",
           R"("supported":0,"seq":0,"image_base":"0x0","samples":0,)"
           R"("unbinned":0,"top":[],"modules":[])"),
};

}  // namespace

const CommandFamily HOST_TIME_COMMANDS = ROWS;
