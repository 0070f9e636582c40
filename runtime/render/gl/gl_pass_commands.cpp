// Extra passes over the game's drawing code, and the headsets that show them.
#include "enhance/render_passes.h"

#include <cstdio>

#include "core/code/guest_spans.h"
#include "core/code/ram_dispatch.h"
#include "debug/commands/command.h"
#include "debug/frame_trace.h"
#include "enhance/openxr.h"
#include "enhance/stereo_pairs.h"
#include "input/mod_pads.h"
#include "render/gl/gl_eyes.h"
#include "render/gl/gl_generations.h"
#include "render/gl/gl_passes.h"

namespace {

// ---- Passes ----

std::string describe_failure(const RenderPassFailure& f) {
    if (!f.reason) {
        return "null";
    }
    Reply failure;
    const RenderPassGlDiag& gl = f.gl;
    const uint16_t(&r)[4] = f.rect;
    const int32_t(&g)[4] = gl.generation_rect;
    failure.add({{"reason", f.reason},
                 {"attempt", f.attempt},
                 {"plan", f.plan},
                 {"guest_cycle", f.guest_cycle},
                 {"status", f.status},
                 {"alpha_q16", f.alpha_q16},
                 {"struct_size", f.struct_size},
                 {"rect", object({{"x", r[0]}, {"y", r[1]}, {"w", r[2]}, {"h", r[3]}})},
                 {"gl", object({{"reason", gl.reason},
                                {"resource", gl.resource},
                                {"status", gl.status},
                                {"active", gl.active},
                                {"open_gen", gl.open_gen},
                                {"generation", gl.generation},
                                {"valid", gl.valid},
                                {"promoted", gl.promoted},
                                {"hr_scale", gl.hr_scale},
                                {"out_scale", gl.out_scale},
                                {"source_path", gl.source_path},
                                {"wide", gl.wide},
                                {"requested_w", gl.requested_w},
                                {"requested_h", gl.requested_h},
                                {"capture_w", gl.capture_w},
                                {"capture_h", gl.capture_h},
                                {"generation_rect",
                                 object({{"x", g[0]}, {"y", g[1]}, {"w", g[2]}, {"h", g[3]}})},
                                {"fbo_status", gl.fbo_status},
                                {"gl_error_before", gl.gl_error_before},
                                {"gl_error", gl.gl_error}})}});
    return failure.as_object();
}

void handle_render_pass_stats(const char*, Reply& reply) {
    RenderPassStats s;
    render_pass_get_stats(&s);
    const uint64_t* dropped = s.dropped_writes;
    const GlGenerationsDiag images = gl_renderer_pass_diag();
    const GlPassPlanDiag plan = gl_renderer_pass_plan_diag();
    DirtyRamSpanFailure span;
    dirty_ram_span_last_failure(&span);
    reply.add({{"plans", s.plans},
               {"planned", s.planned},
               {"wanted", s.wanted},
               {"refused", s.refused},
               {"passes", s.passes},
               {"aborted", s.aborted},
               {"discarded", s.discarded},
               {"watchdog", s.watchdog},
               {"vram_leaks", s.vram_leaks},
               {"nesting_repairs", s.nesting_repairs},
               {"device_reads", s.device_reads},
               {"last_device_read", hex(s.last_device_read)},
               {"last_device_read_width", s.last_device_read_width},
               {"verify_checks", s.verify_checks},
               {"verify_mismatch", s.verify_mismatch},
               {"dropped", object({{"spu", dropped[STORE_SPU]},
                                   {"cd", dropped[STORE_CD]},
                                   {"timer", dropped[STORE_TIMER]},
                                   {"dma", dropped[STORE_DMA]},
                                   {"gpu", dropped[STORE_GPU]},
                                   {"other", dropped[STORE_OTHER]}})},
               {"last_pass_ms", fixed(s.last_pass_ms, 3)},
               {"avg_pass_ms", fixed(s.avg_pass_ms, 3)},
               {"avg_begin_ms", fixed(s.avg_begin_ms, 3)},
               {"avg_guest_ms", fixed(s.avg_guest_ms, 3)},
               {"avg_end_ms", fixed(s.avg_end_ms, 3)},
               {"avg_restore_ms", fixed(s.avg_restore_ms, 3)},
               {"guest_cycles_last", s.guest_cycles_last},
               {"disabled", s.disabled}});
    reply.add({{"promotions", images.promotions},
               {"pass_presents", images.pass_presents},
               {"blended_presents", images.blended_presents},
               {"expired", images.expired},
               {"late_presents", images.late_presents},
               {"unmatched_flips", images.unmatched_flips},
               {"early_presents", images.early_presents},
               {"cost_us", images.cost_us},
               {"cost_rewarms", images.cost_rewarms},
               {"frame_images", images.frame_images},
               {"journaled", gl_renderer_pass_journaled()},
               {"image_textures", images.textures},
               {"image_bytes", images.texture_bytes},
               {"status", psx_mod_render_pass_status()},
               {"backups_reused", gl_renderer_pass_backups_reused()},
               {"pass_attempts", s.pass_attempts},
               {"argument_refused", s.argument_refused},
               {"status_refused", s.status_refused},
               {"begin_refused", s.begin_refused},
               {"checkpoint_refused", s.checkpoint_refused},
               {"spans", s.spans},
               {"span_failures", s.span_failures},
               {"local_views", s.local_views},
               {"local_attempts", s.local_attempts},
               {"local_status", psx_mod_render_local_view_status()}});
    reply.add({{"admission", object({{"plans", plan.plans},
                                     {"frame", plan.frame},
                                     {"zero_credit_refusals", plan.zero_credit_refusals},
                                     {"idle_ms", fixed(plan.idle_ms, 3)},
                                     {"present_ms", fixed(plan.present_ms, 3)},
                                     {"prior_pass_ms", fixed(plan.prior_pass_ms, 3)},
                                     {"present_reserve_ms", fixed(plan.present_reserve_ms, 3)},
                                     {"spare_ms", fixed(plan.spare_ms, 3)},
                                     {"frame_ms", fixed(plan.frame_ms, 3)},
                                     {"cost_ms", fixed(plan.cost_ms, 3)},
                                     {"budget_ms", fixed(plan.budget_ms, 3)},
                                     {"wanted", plan.wanted},
                                     {"planned", plan.planned}})},
               {"last_failure", json(describe_failure(s.last_failure))},
               {"last_abort_detail", s.last_abort_detail},
               {"span_fail", object({{"reason", span.reason},
                                     {"pc", hex(span.pc)},
                                     {"start", hex(span.start)},
                                     {"stop", hex(span.end)},
                                     {"ra", hex(span.ra)},
                                     {"after", hex(span.returned_pc)},
                                     {"insns", span.instructions}})}});
}

void handle_render_pass_refuse(const char* request, Reply& reply) {
    const int on = json_get_int(request, "on", 1) != 0;
    gl_renderer_pass_force_refuse(on);
    reply.add({{"on", on}, {"status", psx_mod_render_pass_status()}});
}

void handle_render_pass_dump(const char* request, Reply& reply) {
    const auto path = json_get_str(request, "path", 399);
    if (!path) {
        return reply.fail("missing path");
    }
    const int count = json_get_int(request, "count", 1);
    gl_renderer_pass_dump_arm(path->c_str(), count);
    reply.add({{"count", count}});
}

// ---- Stereo ----

void handle_stereo_stats(const char*, Reply& reply) {
    constexpr int MOST_RECORDS = 100;
    RenderStereoStats s;
    render_stereo_get_stats(&s);
    const GlEyesDiag shown = gl_renderer_stereo_diag();
    char hashes[2][17];
    for (int eye = 0; eye < 2; ++eye) {
        std::snprintf(hashes[eye], sizeof hashes[eye], "%016llx",
                      (unsigned long long)s.eye_hashes[eye]);
    }
    reply.add({{"attempts", s.attempts},
               {"pairs", s.pairs},
               {"refused", s.refused},
               {"failed", s.failed},
               {"shed", s.shed},
               {"status", psx_mod_render_stereo_status()},
               {"last_pair_id", s.last_pair_id},
               {"last_guest_cycle", s.last_guest_cycle},
               {"eye_cycles", list({s.eye_cycles[0], s.eye_cycles[1]})},
               {"eye_hashes", list({hashes[0], hashes[1]})},
               {"eye_view", list({numbers(s.eye_view[0], 3), numbers(s.eye_view[1], 3)})},
               {"last_eye", s.last_eye},
               {"last_failure", s.last_failure},
               {"last_failed_attempt", s.last_failed_attempt},
               {"last_failed_eye", s.last_failed_eye},
               {"last_failed_reason", s.last_failed_reason},
               {"retained_pair_id", s.retained_pair_id},
               {"shedding", s.shedding},
               {"shed_streak", s.shed_streak},
               {"shed_streak_ms", s.shed_streak_ms},
               {"shed_streak_max", s.shed_streak_max},
               {"stale_frames", s.stale_frames},
               {"budget_resets", s.budget_resets},
               {"budget_ms", fixed(s.budget_ms, 3)},
               {"budget_source", s.budget_source},
               {"checkpoint_saves", s.checkpoint_saves},
               {"checkpoint_reuses", s.checkpoint_reuses},
               {"checkpoint_ram_bytes", s.checkpoint_ram_bytes},
               {"last_pair_age_ms", s.last_pair_age_ms},
               {"last_pair_ms", fixed(s.last_pair_ms, 3)},
               {"avg_pair_ms", fixed(s.avg_pair_ms, 3)},
               {"published", object({{"valid", shown.valid},
                                     {"pair_id", shown.pair_id},
                                     {"guest_cycle", shown.guest_cycle},
                                     {"width", shown.width},
                                     {"height", shown.height},
                                     {"staged_mask", shown.staged_mask},
                                     {"mode", shown.mode},
                                     {"presents", shown.presents}})}});
    static GlEyesRecord records[MOST_RECORDS];
    const int count = gl_renderer_stereo_capture_records(records, MOST_RECORDS);
    ReplyList captures(reply, "captures");
    for (const GlEyesRecord& r : std::span(records, size_t(count))) {
        captures.add({{"pair_id", r.pair_id},
                      {"guest_cycle", r.guest_cycle},
                      {"width", r.width},
                      {"height", r.height},
                      {"left_eye", 0},
                      {"right_eye", 1},
                      {"view_offset", list({numbers(r.views[0], 3), numbers(r.views[1], 3)})}});
    }
}

void handle_stereo_dump(const char* request, Reply& reply) {
    const int count = json_get_int(request, "count", 1);
    const auto path = json_get_str(request, "path", 399);
    if (!path) {
        return reply.fail("missing path");
    }
    if (count < 1 || count > 100) {
        return reply.fail("count must be 1..100");
    }
    gl_renderer_stereo_dump_arm(path->c_str(), count);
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
    OpenXrStats s;
    psx_openxr_stats(&s);
    reply.add({{"compiled", s.compiled},
               {"enabled", s.enabled},
               {"initialized", s.initialized},
               {"running", s.running},
               {"state", s.state},
               {"tracking", s.tracking},
               {"frame_open", s.frame_open},
               {"result", s.result},
               {"stage", s.stage ? s.stage : "off"},
               {"runtime", s.runtime},
               {"last_failure", s.last_failure},
               {"last_failure_result", s.last_failure_result},
               {"view_flags", s.view_flags},
               {"waits", s.waits},
               {"submitted", s.submitted},
               {"empty", s.empty},
               {"failures", s.failures},
               {"session_generation", s.session_generation},
               {"submitted_session_generation", s.submitted_session_generation},
               {"predicted_time", s.predicted_time},
               {"ipd_m", fixed(s.ipd_m, 6)},
               {"origin_up_dot", fixed(s.origin_up_dot, 6)},
               {"origin_inversion_streak", s.origin_inversion_streak},
               {"origin_ambiguous", s.origin_ambiguous},
               {"units_per_meter", fixed(s.units_per_meter, 6)},
               {"gl_version", s.gl_version},
               {"min_gl_version", s.min_gl_version},
               {"max_gl_version", s.max_gl_version},
               {"swapchain_format", s.swapchain_format},
               {"submitted_layer", s.submitted_layer},
               {"quad_submitted", s.quad_submitted},
               {"submitted_source", s.submitted_source},
               {"native_submitted", s.native_submitted},
               {"submitted_native_frame", s.submitted_native_frame},
               {"quad_distance_m", fixed(s.quad_distance_m, 6)},
               {"quad_width_m", fixed(s.quad_width_m, 6)},
               {"quad_height_m", fixed(s.quad_height_m, 6)},
               {"losses", s.losses},
               {"submitted_surfaces", s.submitted_surfaces},
               {"surface_uploads", s.surface_uploads},
               {"surface_failures", s.surface_failures}});
}

void handle_openxr_control(const char* request, Reply& reply) {
    if (json_get_int(request, "recenter", 0)) {
        psx_mod_openxr_recenter();
    }
    const std::optional<bool> enable = json_get_switch(request, "enable");
    if (enable && !psx_mod_openxr_enable(*enable)) {
        return reply.fail("OpenXR enable refused (not compiled or rendering)");
    }
    handle_openxr_stats(request, reply);
}

// Numbers with so many decimals.
std::string decimals(const float* values, size_t count, int places) {
    std::string text = "[";
    for (size_t i = 0; i < count; ++i) {
        char number[32];
        std::snprintf(number, sizeof number, "%s%.*f", i ? "," : "", places, double(values[i]));
        text += number;
    }
    return text + "]";
}

void handle_openxr_views(const char*, Reply& reply) {
    OpenXrStats s;
    psx_openxr_stats(&s);
    reply.add({{"predicted_time", s.predicted_time},
               {"submitted_pair_id", s.submitted_pair_id},
               {"submitted_guest_cycle", s.submitted_guest_cycle},
               {"submitted_predicted_time", s.submitted_predicted_time}});
    ReplyList eyes(reply, "eyes");
    for (int eye = 0; eye < 2; eye++) {
        const RenderPose& pose = s.poses[eye];
        eyes.add(
            {{"eye", eye},
             {"position_m", json(decimals(s.views[eye].position_m, 3, 6))},
             {"orientation_xyzw", json(decimals(s.views[eye].orientation_xyzw, 4, 6))},
             {"fov_lrud", json(decimals(s.fov_lrud[eye], 4, 6))},
             {"rotation_q12", numbers(pose.rotation)},
             {"translation", numbers(pose.translation)},
             {"projection_q16", list({pose.focal_x, pose.focal_y, pose.centre_x, pose.centre_y})}});
    }
}

void handle_openxr_input(const char*, Reply& reply) {
    OpenXrInput in;
    psx_openxr_input_snapshot(&in);
    const std::string sticks =
        "[" + decimals(in.stick[0], 2, 6) + "," + decimals(in.stick[1], 2, 6) + "]";
    reply.add({{"sequence", in.sequence},
               {"synthetic", in.synthetic},
               {"focused", in.focused},
               {"active", numbers(in.active)},
               {"stick", json(sticks)},
               {"trigger", json(decimals(in.trigger, 2, 6))},
               {"squeeze", json(decimals(in.squeeze, 2, 6))},
               {"trigger_active", numbers(in.trigger_active)},
               {"squeeze_active", numbers(in.squeeze_active)},
               {"buttons", numbers(in.buttons)},
               {"buttons_active", numbers(in.buttons_active)},
               {"p1_source", mod_controller_source_present(0)}});
}

void handle_openxr_hands(const char*, Reply& reply) {
    OpenXrHands hands = {};
    hands.struct_size = sizeof hands;
    if (!psx_mod_openxr_hands(&hands)) {
        return reply.fail("hand snapshot unavailable");
    }
    std::string poses = "[";
    for (const auto& hand : hands.poses) {
        poses += poses.size() > 1 ? ",[" : "[";
        for (const OpenXrHandPose& pose : hand) {
            Reply one;
            one.add({{"active", pose.active},
                     {"flags", pose.flags},
                     {"position_m", json(decimals(pose.position_m, 3, 9))},
                     {"orientation_xyzw", json(decimals(pose.orientation_xyzw, 4, 9))}});
            poses += (&pose == hand ? "" : ",") + one.as_object();
        }
        poses += "]";
    }
    poses += "]";
    reply.add({{"sequence", hands.generation},
               {"synthetic", hands.synthetic},
               {"focused", hands.focused},
               {"origin_valid", hands.origin_valid},
               {"predicted_time", hands.predicted_time},
               {"age_ms", hands.age_ms},
               {"origin_position_m", json(decimals(hands.origin_position_m, 3, 9))},
               {"origin_orientation_xyzw", json(decimals(hands.origin_orientation_xyzw, 4, 9))},
               {"pose", json(poses)}});
}

constexpr Command ROWS[] = {
    {"render_pass_stats", "", handle_render_pass_stats},
    {"render_pass_refuse", "on", handle_render_pass_refuse},
    {"render_pass_dump", "count path:file", handle_render_pass_dump},
    {"stereo_stats", "", handle_stereo_stats},
    {"stereo_dump", "count path:file", handle_stereo_dump},
    {"frame_trace", "max format:text", handle_frame_trace},
    {"openxr_stats", "", handle_openxr_stats},
    {"openxr_control", "recenter enable", handle_openxr_control},
    {"openxr_views", "", handle_openxr_views},
    {"openxr_input", "", handle_openxr_input},
    {"openxr_hands", "", handle_openxr_hands},
};

}  // namespace

const CommandFamily RENDER_PASS_COMMANDS = ROWS;
