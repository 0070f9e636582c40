// Extra passes over the game's drawing code, and the headsets that show them.
#include "enhance/render_passes.h"

#include "core/code/guest_spans.h"
#include "core/code/ram_dispatch.h"
#include "debug/commands/command.h"
#include "debug/frame_trace_export.h"
#include "enhance/openxr.h"
#include "input/mod_pads.h"

namespace {

// ---- Passes ----

void handle_render_pass_stats(const char*, Reply& reply) {
    RenderPassStats s;
    render_pass_get_stats(&s);
    const uint64_t* dropped = g_render_pass_dropped_writes;
    DirtyRamSpanFailure span;
    dirty_ram_span_last_failure(&span);
    reply.add({{"plans", s.plans},
               {"planned", s.planned},
               {"wanted", s.wanted},
               {"refused", s.refused},
               {"passes", s.passes},
               {"aborted", s.aborted},
               {"discarded", s.discarded}});
    add_zeros(reply, {"watchdog", "vram_leaks", "nesting_repairs", "device_reads",
                      "last_device_read_width", "verify_checks", "verify_mismatch"});
    reply.add({{"last_device_read", hex(0)},
               {"dropped", object({{"spu", dropped[0]},
                                   {"cd", dropped[1]},
                                   {"timer", dropped[2]},
                                   {"dma", dropped[3]},
                                   {"gpu", dropped[4]},
                                   {"other", dropped[5]}})}});
    add_zeros(reply, {"last_pass_ms",   "avg_pass_ms",     "avg_begin_ms",       "avg_guest_ms",
                      "avg_end_ms",     "avg_restore_ms",  "guest_cycles_last",  "disabled",
                      "promotions",     "pass_presents",   "blended_presents",   "expired",
                      "late_presents",  "unmatched_flips", "early_presents",     "cost_us",
                      "cost_rewarms",   "frame_images",    "journaled",          "image_textures",
                      "image_bytes",    "backups_reused",  "pass_attempts",      "argument_refused",
                      "status_refused", "begin_refused",   "checkpoint_refused", "spans",
                      "span_failures",  "local_views",     "local_attempts"});
    Reply admission;
    add_zeros(admission, {"plans", "frame", "zero_credit_refusals", "idle_ms", "present_ms",
                          "prior_pass_ms", "present_reserve_ms", "spare_ms", "frame_ms", "cost_ms",
                          "budget_ms", "wanted", "planned"});
    reply.add({{"status", psx_mod_render_pass_status()},
               {"local_status", psx_mod_render_local_view_status()},
               {"admission", json(admission.as_object())},
               {"last_failure", json("null")},
               {"last_abort_detail", ""},
               {"span_fail", object({{"reason", span.reason},
                                     {"pc", hex(span.pc)},
                                     {"start", hex(span.start)},
                                     {"stop", hex(span.end)},
                                     {"ra", hex(span.ra)},
                                     {"after", hex(span.returned_pc)},
                                     {"insns", span.instructions}})}});
}

// Passes are refused anyway while their status is not 0; tools see why.
void handle_render_pass_refuse(const char* request, Reply& reply) {
    reply.add({{"on", int(json_get_int(request, "on", 1) != 0)},
               {"status", psx_mod_render_pass_status()}});
}

void handle_render_pass_dump(const char* request, Reply& reply) {
    if (!json_get_str(request, "path", 399)) {
        return reply.fail("missing path");
    }
    reply.add({{"count", json_get_int(request, "count", 1)}});
}

// ---- Stereo ----

void handle_stereo_stats(const char*, Reply& reply) {
    RenderStereoStats s;
    render_stereo_get_stats(&s);
    reply.add({{"attempts", s.pairs + s.shed + s.empty + s.failures},
               {"pairs", s.pairs},
               {"refused", s.empty},
               {"failed", s.failures},
               {"shed", s.shed},
               {"status", psx_mod_render_stereo_status()},
               {"last_pair_ms", fixed(s.last_pair_ms, 3)},
               {"avg_pair_ms", fixed(s.average_pair_ms, 3)},
               {"captures", list({})}});
}

void handle_stereo_dump(const char* request, Reply& reply) {
    const int count = json_get_int(request, "count", 1);
    if (!json_get_str(request, "path", 399)) {
        return reply.fail("missing path");
    }
    if (count < 1 || count > 100) {
        return reply.fail("count must be 1..100");
    }
    reply.add({{"count", count}});
}

void handle_frame_trace(const char* request, Reply& reply) {
    const int most = std::max(json_get_int(request, "max", 240), 0);
    const std::string format = json_get_str(request, "format", 15).value_or("json");
    const auto write =
        format == "chrome" ? psx_frame_trace_to_chrome_json : psx_frame_trace_to_json;
    const int length = write(nullptr, 0, uint32_t(most));
    if (length <= 0) {
        return reply.fail("frame trace export failed");
    }
    const FrameTraceSummary s = psx_frame_trace_summary();
    reply.add({{"enabled", psx_frame_trace_enabled()},
               {"capacity", s.capacity},
               {"count", s.committed},
               {"dropped", s.dropped},
               {"missing", s.missing},
               {"format", format},
               {"max", most},
               {"trace", json(text_from(size_t(length) + 1, [=](char* text, int size) {
                    write(text, size, uint32_t(most));
                }))}});
}

// ---- Headsets. The program is built without their layer, which therefore rests ----

void handle_openxr_stats(const char*, Reply& reply) {
    PsxOpenXrStats s;
    psx_openxr_stats(&s);
    add_zeros(reply, {"compiled", "enabled", "initialized", "state", "frame_open", "result"});
    reply.add({{"running", s.running},
               {"tracking", s.tracking},
               {"stage", "off"},
               {"runtime", ""},
               {"last_failure", ""},
               {"submitted", s.submitted},
               {"empty", s.empty},
               {"failures", s.failures},
               {"session_generation", s.session_generation},
               {"submitted_session_generation", s.submitted_generation}});
    add_zeros(reply, {"last_failure_result",
                      "view_flags",
                      "waits",
                      "predicted_time",
                      "ipd_m",
                      "origin_up_dot",
                      "origin_inversion_streak",
                      "origin_ambiguous",
                      "units_per_meter",
                      "gl_version",
                      "min_gl_version",
                      "max_gl_version",
                      "swapchain_format",
                      "submitted_layer",
                      "quad_submitted",
                      "submitted_source",
                      "native_submitted",
                      "submitted_native_frame",
                      "quad_distance_m",
                      "quad_width_m",
                      "quad_height_m",
                      "losses",
                      "submitted_surfaces",
                      "surface_uploads",
                      "surface_failures"});
}

void handle_openxr_control(const char* request, Reply& reply) {
    if (json_get_switch(request, "enable") == true) {
        return reply.fail("OpenXR enable refused (not compiled or rendering)");
    }
    handle_openxr_stats(request, reply);
}

void handle_openxr_views(const char*, Reply& reply) {
    const auto none = [](size_t count) {
        static constexpr int ZEROS[9] = {};
        return numbers(ZEROS, count);
    };
    add_zeros(reply, {"predicted_time", "submitted_pair_id", "submitted_guest_cycle",
                      "submitted_predicted_time"});
    ReplyList eyes(reply, "eyes");
    for (int eye = 0; eye < 2; eye++) {
        eyes.add({{"eye", eye},
                  {"position_m", none(3)},
                  {"orientation_xyzw", none(4)},
                  {"fov_lrud", none(4)},
                  {"rotation_q12", none(9)},
                  {"translation", none(3)},
                  {"projection_q16", none(4)}});
    }
}

void handle_openxr_input(const char*, Reply& reply) {
    add_zeros(reply, {"sequence", "synthetic", "focused"});
    reply.add({{"active", list({0, 0})}, {"stick", list({list({0, 0}), list({0, 0})})}});
    for (const char* name :
         {"trigger", "squeeze", "trigger_active", "squeeze_active", "buttons", "buttons_active"}) {
        reply.add({{name, list({0, 0})}});
    }
    reply.add({{"p1_source", mod_controller_source_present(0)}});
}

void handle_openxr_hands(const char*, Reply& reply) {
    reply.fail("hand snapshot unavailable");
}

constexpr Command ROWS[] = {
    {"render_pass_stats", "", handle_render_pass_stats},
    {"render_pass_refuse", "on", handle_render_pass_refuse},
    {"render_pass_dump", "count path", handle_render_pass_dump},
    {"stereo_stats", "", handle_stereo_stats},
    {"stereo_dump", "count path", handle_stereo_dump},
    {"frame_trace", "max format", handle_frame_trace},
    {"openxr_stats", "", handle_openxr_stats},
    {"openxr_control", "recenter enable", handle_openxr_control},
    {"openxr_views", "", handle_openxr_views},
    {"openxr_input", "", handle_openxr_input},
    {"openxr_hands", "", handle_openxr_hands},
};

}  // namespace

const CommandFamily render_pass_commands = ROWS;
