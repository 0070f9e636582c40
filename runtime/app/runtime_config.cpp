#include <algorithm>
#include <cmath>
#include <cstdio>

#include "app/runtime_config_read.h"
#include "app/runtime_paths.h"
#include "app/video_words.h"
#include "frontend/picture/internal_resolution.h"
#include "support/ascii.h"

// One function for each table, one line for each key. The order of the lines is the order in which
// errors are found: the player hears of the first one only.

namespace TessaruneV4 {

namespace {

void read_localization(TomlTable table, RuntimeConfig& config) {
    take(config.localization.language, table.text("language"));
    take(config.localization.language, table.text("default"));
    if (!table.is_array("languages")) {
        return;
    }
    for (const TomlTable& entry : table.tables("languages")) {
        const std::string code = entry.text("code").value_or("");
        const std::string label = entry.has("code") ? entry.text("label").value_or(code) : "";
        if (!code.empty()) {
            config.localization.languages.push_back({code, label});
        }
    }
}

// ---- [runtime] ----

void read_warm_route(TomlTable table, const std::string& label,
                     std::vector<RuntimeConfig::WarmCdRoute>& routes) {
    constexpr int64_t lba_end = int64_t(1) << 31;
    if (!table.has("arm_lba") || !table.has("lbas")) {
        config_error("{} arm_lba and lbas are required", label);
    }
    const int64_t arm = *table.integer("arm_lba");
    if (arm < 0 || arm >= lba_end) {
        config_error("{} arm_lba out of range: {}", label, arm);
    }
    const std::vector<int64_t> lbas = *table.integers("lbas");
    if (lbas.empty() || lbas.size() > 64) {
        config_error("{} lbas must contain 1..64 entries", label);
    }
    for (const int64_t lba : lbas) {
        if (lba < 0 || lba >= lba_end) {
            config_error("{} LBA out of range: {}", label, lba);
        }
    }
    const int64_t per_frame = table.integer("instant_max_per_frame").value_or(32);
    if (per_frame < 1 || per_frame > 4096) {
        config_error("{} instant_max_per_frame out of range (1..4096): {}", label, per_frame);
    }
    for (const RuntimeConfig::WarmCdRoute& route : routes) {
        if (route.arm_lba == arm && route.lbas.front() == lbas.front()) {
            config_error("{} duplicates route arm {} / first LBA {}", label, arm, lbas.front());
        }
    }
    routes.push_back(
        {uint32_t(arm), std::vector<uint32_t>(lbas.begin(), lbas.end()), uint32_t(per_frame)});
}

void read_warm_routes(TomlTable table, std::vector<RuntimeConfig::WarmCdRoute>& routes) {
    if (table.has("warm_cd_route")) {
        std::fputs(
            "tessarune: warning: [runtime.warm_cd_route] is deprecated; use "
            "[[runtime.warm_cd_routes]]\n",
            stderr);
        read_warm_route(table.table("warm_cd_route"), "[runtime.warm_cd_route]", routes);
    }
    if (!table.has("warm_cd_routes")) {
        return;
    }
    const size_t count = table.array_size("warm_cd_routes");
    if (count < 1 || count > 16) {
        config_error("[[runtime.warm_cd_routes]] must contain 1..16 routes");
    }
    if (!table.is_array_of_tables("warm_cd_routes")) {
        config_error("[[runtime.warm_cd_routes]] entries must be tables");
    }
    size_t index = 0;
    for (const TomlTable& entry : table.tables("warm_cd_routes")) {
        read_warm_route(entry, fmt::format("[[runtime.warm_cd_routes]] entry {}", index++), routes);
    }
}

// A folder that must lie inside the project, whatever separators the text uses.
void check_project_relative(const std::string& text, const char* field) {
    if (text.find('\0') != std::string::npos) {
        config_error("{} must not contain a NUL byte", field);
    }
    const bool drive = text.size() > 1 && ascii_is_letter(text[0]) && text[1] == ':';
    if (text.starts_with('/') || text.starts_with('\\') || drive) {
        config_error("{} must be project-relative", field);
    }
    for (size_t begin = 0; begin <= text.size();) {
        const size_t end = std::min(text.find_first_of("/\\", begin), text.size());
        if (text.compare(begin, end - begin, "..") == 0) {
            config_error("{} must stay inside the project", field);
        }
        begin = end + 1;
    }
}

std::optional<uint32_t> read_region_floor(TomlTable table) {
    constexpr char key[] = "overlay_region_floor";
    constexpr char range[] =
        "[runtime] overlay_region_floor out of range (0x10000..0x7FFFFF physical, KSEG0/KSEG1 "
        "prefix allowed): ";
    if (!table.has(key)) {
        return std::nullopt;
    }
    uint32_t floor = 0;
    if (table.is_text(key)) {
        floor = *table.hex(key, "runtime.overlay_region_floor");
    } else {
        const int64_t value = *table.integer(key);
        if (value < 0 || value > int64_t(UINT32_MAX)) {
            config_error("{}{}", range, value);
        }
        floor = uint32_t(value);
    }
    const uint32_t physical = floor & 0x1FFF0000;
    if (physical < 0x10000 || physical > 0x7F0000) {
        config_error("{}0x{:08X}", range, floor);
    }
    return floor;
}

void read_runtime(TomlTable table, const std::filesystem::path& project_root,
                  RuntimeConfig& config) {
    auto& runtime = config.runtime;
    take(config.localization.language, table.text("language"));
    take(runtime.debug_port,
         table.integer("debug_port", 0, 65535, "[runtime] debug_port out of range (0..65535): {}"));
    take(runtime.window_title, table.text("window_title"));
    if (const auto controller = table.text("controller")) {
        runtime.controller = ascii_lower(*controller);
        if (runtime.controller != "digital" && runtime.controller != "dualshock") {
            config_error("[runtime] controller must be 'digital' or 'dualshock', got '{}'",
                         *runtime.controller);
        }
    }
    if (const auto folder = table.text("memcard_dir")) {
        runtime.memcard_dir = host_resolve(project_root, *folder).string();
    }
    take(runtime.disc_speed, table.text("disc_speed"));
    take(runtime.instant_max_per_frame,
         table.integer("instant_max_per_frame", 1, 4096,
                       "[runtime] instant_max_per_frame out of range (1..4096): {}"));
    read_warm_routes(table, runtime.warm_cd_routes);
    take(runtime.fast_boot, table.boolean("fast_boot"));
    take(runtime.openbios, table.boolean("openbios"));
    take(runtime.bios_hle, table.boolean("bios_hle"));
    take(runtime.bios_hle_keep_intro, table.boolean("bios_hle_keep_intro"));
    take(runtime.hide_hidden_mod_features, table.boolean("hide_hidden_mod_features"));
    take(runtime.hle_scheduler, table.boolean("hle_scheduler"));
    take(runtime.overlay_cache, table.boolean("overlay_cache"));
    take(runtime.overlay_capture_history, table.boolean("overlay_capture_history"));
    if (take(runtime.overlay_capture_persist_dir, table.text("overlay_capture_persist_dir"))) {
        check_project_relative(runtime.overlay_capture_persist_dir,
                               "runtime.overlay_capture_persist_dir");
    }
    take(runtime.turbo_loads, table.boolean("turbo_loads"));
    take(runtime.offer_turbo_loads, table.boolean("offer_turbo_loads"));
    take(runtime.turbo_audio_sink, table.boolean("turbo_audio_sink"));
    take(runtime.idle_skip_store_counters, table.boolean("idle_skip_store_counters"));
    runtime.idle_skip_store_counter_sites =
        table.hex_list("idle_skip_store_counter_sites", "runtime.idle_skip_store_counter_sites");
    take(runtime.idle_skip, table.boolean("idle_skip"));
    take(runtime.overlay_autocompile_cmd, table.text("overlay_autocompile_cmd"));
    take(runtime.overlay_autocompile_cmd_tcc, table.text("overlay_autocompile_cmd_tcc"));
    take(runtime.overlay_backend, table.text("overlay_backend"));
    take(runtime.overlay_region_floor, read_region_floor(table));
    runtime.overlay_native_block =
        table.hex_list("overlay_native_block", "runtime.overlay_native_block");
}

void read_quorble_timing(TomlTable table, RuntimeConfig& config) {
    if (!table) {
        return;
    }
    RuntimeConfig::QuorbleTiming& timing = config.quorble_timing.emplace();
    if (const auto mode = table.text("mode")) {
        timing.mode = ascii_lower(*mode);
    }
    take(timing.extra_early,
         table.integer("extra_early", 0, 60,
                       "[quorble_timing] extra_early out of range (0..60): {}"));
    take(timing.extra_late, table.integer("extra_late", 0, 60,
                                          "[quorble_timing] extra_late out of range (0..60): {}"));
}

// ---- [timing] ----

RuntimeConfig::GuestCycleScaleGatePred read_scale_gate(TomlTable table) {
    const auto word = [&table](const char* key, std::optional<int64_t> fallback) {
        const int64_t value =
            fallback ? table.integer(key).value_or(*fallback) : table.required_integer(key);
        if (value < 0 || value > int64_t(UINT32_MAX)) {
            config_error("[timing] guest_cycle_scale_gate: {} must be 0..0xFFFFFFFF", key);
        }
        return uint32_t(value);
    };
    RuntimeConfig::GuestCycleScaleGatePred gate;
    gate.addr = word("addr", std::nullopt);
    gate.value = word("value", std::nullopt);
    gate.size = word("size", 4);
    gate.mask = word("mask", UINT32_MAX);
    const bool known_size = gate.size == 1 || gate.size == 2 || gate.size == 4;
    if (!known_size || gate.addr & ((gate.size - 1) | 0x1F800000) & 0x1FFFFFFF) {
        config_error(
            "[timing] guest_cycle_scale_gate: addr must be an aligned main-RAM address and size "
            "1, 2 or 4");
    }
    return gate;
}

void read_timing(TomlTable table, RuntimeConfig& config) {
    auto& timing = config.timing;
    take(timing.guest_cycle_scale,
         table.integer("guest_cycle_scale", 1, 64, "[timing] guest_cycle_scale must be 1..64"));
    take(timing.guest_cycle_scale_gated, table.boolean("guest_cycle_scale_gated"));
    take(timing.guest_cycle_scale_batch, table.boolean("guest_cycle_scale_batch"));
    constexpr char gate[] = "guest_cycle_scale_gate";
    if (!table.is_array(gate)) {
        if (table.has(gate)) {
            timing.guest_cycle_scale_gate.push_back(read_scale_gate(table.table(gate)));
        }
        return;
    }
    if (table.array_size(gate) > 8) {
        config_error("[timing] guest_cycle_scale_gate: at most 8 predicates");
    }
    for (const TomlTable& entry : table.tables(gate)) {
        timing.guest_cycle_scale_gate.push_back(read_scale_gate(entry));
    }
}

// ---- [video] ----

// A name or a number of lines, as frontend/picture/internal_resolution.h codes them.
std::optional<int> read_resolution(TomlTable table, const char* key, bool auto_allowed,
                                   const char* message) {
    if (!table.has(key)) {
        return std::nullopt;
    }
    int code = RESOLUTION_NOT_GIVEN;
    if (table.is_integer(key)) {
        const int64_t lines = *table.integer(key);
        code = lines >= 2 && lines <= 8640 ? int(lines) : RESOLUTION_NOT_GIVEN;
    } else if (!table.is_text(key) || !psx_ir_parse(table.text(key)->c_str(), &code)) {
        code = RESOLUTION_NOT_GIVEN;
    }
    if (code == RESOLUTION_NOT_GIVEN || (code == RESOLUTION_AUTO && !auto_allowed)) {
        throw std::runtime_error(message);
    }
    return code;
}

// Only the low 32 bits count.
std::optional<int32_t> read_int32(TomlTable table, const char* key) {
    const std::optional<int64_t> value = table.integer(key);
    return value ? std::optional(int32_t(*value)) : std::nullopt;
}

std::optional<int32_t> read_int32(TomlTable table, const char* key, int32_t low, int32_t high,
                                  const char* message) {
    const std::optional<int32_t> value = read_int32(table, key);
    if (value && (*value < low || *value > high)) {
        throw std::runtime_error(fmt::format(fmt::runtime(message), *value));
    }
    return value;
}

std::optional<double> read_number(TomlTable table, const char* key, double low, double high,
                                  const char* message) {
    const std::optional<double> value = table.number(key);
    if (value && !(*value >= low && *value <= high)) {
        throw std::runtime_error(fmt::format(fmt::runtime(message), *value));
    }
    return value;
}

// A bad field of view never stops the game: it starts with the console's.
double read_fov_scale(TomlTable table) {
    const std::optional<double> scale =
        table.is_number("fov_scale") ? table.number("fov_scale") : std::nullopt;
    const char* fault = !table.has("fov_scale") ? nullptr
                        : !scale                ? "must be a number"
                        : std::isnormal(*scale) && *scale > 0 && *scale <= 8
                            ? nullptr
                            : "must be > 0 and <= 8";
    if (fault) {
        std::fprintf(stderr, "tessarune: [video] fov_scale ignored (%s); using 1.0 (faithful)\n",
                     fault);
    }
    return scale && !fault ? *scale : 1.0;
}

void read_video(TomlTable table, const std::filesystem::path& project_root, RuntimeConfig& config) {
    auto& video = config.video;
    take(video.supersampling,
         table.integer("supersampling", 1, 32, "[video] supersampling out of range (1..32): {}"));
    take(video.depth24_trailing_margin,
         table.integer("depth24_trailing_margin", 0, 64,
                       "[video] depth24_trailing_margin out of range (0..64): {}"));
    take(video.internal_resolution,
         read_resolution(table, "internal_resolution", true,
                         "[video] internal_resolution must be 1x..32x, native, 720p, 1080p, 1440p, "
                         "4k, 5k, 8k, display, auto, or a number of lines"));
    take(video.dynamic_resolution, table.boolean("dynamic_resolution"));
    take(video.dynamic_resolution_min,
         read_resolution(table, "dynamic_resolution_min", false,
                         "[video] dynamic_resolution_min must be 1x..32x, native, 720p, 1080p, "
                         "1440p, 4k, 5k, 8k, display, or a number of lines"));
    take(video.resolution_reference_lines,
         table.integer("resolution_reference_lines", 120, 1024,
                       "[video] resolution_reference_lines out of range (120..1024): {}"));
    const auto lines_or_none = [&table](const char* key, const char* message) {
        return table.integer(key).value_or(0) == 0 ? table.integer(key)
                                                   : table.integer(key, 240, 8640, message);
    };
    take(video.match_display_max_lines,
         lines_or_none("match_display_max_lines",
                       "[video] match_display_max_lines must be 0 (no cap) or 240..8640: {}"));
    take(video.supersample_disable_at_lines,
         lines_or_none("supersample_disable_at_lines",
                       "[video] supersample_disable_at_lines must be 0 or 240..8640: {}"));
    take(video.window_width, table.integer("window_width", 640, 7680,
                                           "[video] window_width out of range (640..7680): {}"));
    take(video.antialiasing, table.boolean("antialiasing"));
    take(video.antialiasing_mode,
         table.word("antialiasing_mode", antialiasing_words,
                    "[video] antialiasing_mode must be \"off\", \"fxaa\" or \"fxaa_hq\": {}"));
    take(video.bloom,
         read_number(table, "bloom", 0.0, 2.0, "[video] bloom out of range (0.0..2.0): {}"));
    if (const auto shader = table.text("post_shader"); shader && !shader->empty()) {
        video.post_shader = host_resolve(project_root, *shader).string();
    }
    if (const auto factor = read_number(table, "supersample", 1.0, 4.0,
                                        "[video] supersample out of range (1.0..4.0): {}")) {
        video.supersample = int32_t(*factor * 1000 + 0.5);
    }
    take(video.texture_filtering,
         table.word("texture_filtering", {{"nearest", 0}, {"bilinear", 1}, {"xbr", 3}},
                    "[video] texture_filtering must be \"nearest\", \"bilinear\" or \"xbr\": {}"));
    take(video.fmv_filter,
         table.word("fmv_filter", fmv_filter_words,
                    "[video] fmv_filter must be \"nearest\", \"bilinear\", \"sharp\" or "
                    "\"bicubic\": {}"));
    take(video.renderer,
         table.word("renderer", renderer_words,
                    "[video] renderer must be \"software\", \"opengl\" or \"vulkan\": {}"));
    take(video.offer_vulkan, table.boolean("offer_vulkan"));
    take(video.geometry_correction, table.boolean("geometry_correction"));
    take(video.perspective_texturing, table.boolean("perspective_texturing"));
    take(video.pgxp_cpu_mode, table.boolean("pgxp_cpu_mode"));
    take(video.pgxp_tolerance, table.number("pgxp_tolerance"));
    take(video.pgxp_position_fallback, table.boolean("pgxp_position_fallback"));
    take(video.pgxp_preserve_projection, table.boolean("pgxp_preserve_projection"));
    take(video.fmv_chroma_smoothing, table.boolean("fmv_chroma_smoothing"));
    take(video.texture_lod, table.word("texture_lod", {{"off", 0}, {"mipmap", 1}},
                                       "[video] texture_lod must be \"off\" or \"mipmap\": {}"));
    take(video.anisotropic_filtering,
         read_int32(table, "anisotropic_filtering", 1, 16,
                    "[video] anisotropic_filtering must be 1..16: {}"));
    take(video.accurate_blending, table.boolean("accurate_blending"));
    take(video.dithering,
         table.word("dithering", {{"off", 0}, {"on", 1}, {"scaled", 1}, {"fine", 2}},
                    "[video] dithering must be \"on\", \"fine\" or \"off\": {}"));
    take(video.pgxp_depth_buffer, table.boolean("pgxp_depth_buffer"));
    take(video.pgxp_color_correction, table.boolean("pgxp_color_correction"));
    take(video.pgxp_depth_threshold, table.number("pgxp_depth_threshold"));
    take(video.pgxp_seam, table.word("pgxp_seam", {{"off", 0}, {"fine", 1}, {"wide", 2}},
                                     "[video] pgxp_seam must be \"off\", \"fine\" or \"wide\""));
    take(video.pgxp_mod_only, table.boolean("pgxp_mod_only"));
    take(video.crt_filter,
         table.word("crt_filter", {{"raw", 0}, {"crt", 1}, {"composite", 2}, {"trinitron", 3}},
                    "[video] crt_filter must be \"raw\"|\"crt\"|\"composite\"|\"trinitron\": {}"));
    take(video.scanlines, table.boolean("scanlines"));
    if (const auto strength = table.number("scanline_strength");
        strength && !std::isnan(*strength)) {
        video.scanline_strength = std::clamp(*strength, 0.0, 1.0);
    }
    take(video.auto_skip_fmv, table.boolean("auto_skip_fmv"));
    take(video.offer_skip_fmv, table.boolean("offer_skip_fmv"));
    take(video.fmv_skip_total_table, read_int32(table, "fmv_skip_total_table"));
    take(video.fmv_skip_movie_id, read_int32(table, "fmv_skip_movie_id"));
    take(video.fmv_skip_end_total, read_int32(table, "fmv_skip_end_total"));
    take(video.fmv_skip_no_xa, table.boolean("fmv_skip_no_xa"));
    take(video.fmv_skip_no_xa_hold,
         read_int32(table, "fmv_skip_no_xa_hold", 4, 3600,
                    "[video] fmv_skip_no_xa_hold must be between 4 and 3600 vblanks"));
    take(video.low_latency_input, table.boolean("low_latency_input"));
    take(video.texture_window_batching, table.boolean("texture_window_batching"));
    take(video.render_thread, table.boolean("render_thread"));
    take(video.offer_render_pipeline, table.boolean("offer_render_pipeline"));
    take(video.present_thread, table.boolean("present_thread"));
    take(video.frame_generation, table.boolean("frame_generation"));
    take(video.frame_generation_method,
         table.word("frame_generation_method", frame_generation_words,
                    "[video] frame_generation_method must be \"redraw\"|\"reprojection\": {}"));
    take(video.vsync,
         table.word("vsync", vsync_words,
                    "[video] vsync must be \"on\"|\"off\"|\"immediate\"|\"adaptive\"|\"vrr\": {}"));
    take(video.frame_interpolation, table.boolean("frame_interpolation"));
    if (const auto fps = read_int32(table, "frame_interpolation_fps")) {
        if (*fps != 0 && *fps < 90) {
            config_error("[video] frame_interpolation_fps must be 0 (display) or >= 90");
        }
        video.frame_interpolation_fps = *fps;
    }
    take(video.offer_frame_interpolation, table.boolean("offer_frame_interpolation"));
    video.fov_scale = read_fov_scale(table);
    if (const auto ratio = table.text("aspect_ratio")) {
        if (!parse_aspect_ratio(*ratio, video.aspect_ratio_num, video.aspect_ratio_den)) {
            config_error(
                "[video] aspect_ratio must be \"W:H\", no narrower than 4:3 and no wider than 32:9 "
                "(e.g. \"4:3\", \"16:9\"): {}",
                *ratio);
        }
    }
}

void read_audio(TomlTable table, RuntimeConfig& config) {
    take(config.audio.buffer_ms,
         table.integer("buffer_ms", 30, 500, "[audio] buffer_ms out of range (30..500): {}"));
    take(config.audio.spu_hq, table.boolean("spu_hq"));
}

// ---- [controller] ----

void read_pad_modes(TomlTable table, RuntimeConfig& config) {
    auto& pads = config.controller;
    // Later keys win: one player's over both players', words over the older yes and no.
    const struct {
        const char* key;
        bool player1, player2;
        bool is_word;
    } keys[] = {
        {"default_analog", true, true, false}, {"p1_analog", true, false, false},
        {"p2_analog", false, true, false},     {"default_mode", true, true, true},
        {"p1_mode", true, false, true},        {"p2_mode", false, true, true},
    };
    for (const auto& key : keys) {
        if (!table.has(key.key)) {
            continue;
        }
        const PadMode mode = key.is_word
                                 ? pad_mode_from_string(*table.text(key.key), PAD_MODE_ANALOG)
                             : *table.boolean(key.key) ? PAD_MODE_ANALOG
                                                       : PAD_MODE_DIGITAL;
        pads.has_pad_modes = true;
        pads.p1_mode = key.player1 ? mode : pads.p1_mode;
        pads.p2_mode = key.player2 ? mode : pads.p2_mode;
    }
}

void read_controller(TomlTable table, RuntimeConfig& config) {
    auto& pads = config.controller;
    read_pad_modes(table, config);
    take(pads.p1_device, table.text("p1_device"));
    take(pads.p2_device, table.text("p2_device"));
    take(pads.lock_mode, table.boolean("lock_mode"));
    take(pads.lock_device, table.boolean("lock_device"));
    take(pads.deadzone,
         table.integer("deadzone", 0, 32767, "[controller] deadzone out of range (0..32767): {}"));
    take(pads.multitap_port,
         table.integer("multitap_port", 1, 2, "[controller] multitap_port must be 1 or 2, got {}"));
    take(pads.multitap, table.boolean("multitap"));
    take(pads.multitap_analog, table.boolean("multitap_analog"));
    take(pads.legacy_pad_config, table.boolean("legacy_pad_config"));
    if (take(pads.direct_shortcut, table.text("direct_shortcut"))) {
        const std::string& word = pads.direct_shortcut;
        if (word != "rewind" && word != "save_state_menu" && word != "fast_forward" &&
            word != "fast_forward_toggle") {
            config_error(
                "[controller] direct_shortcut must be rewind, save_state_menu, fast_forward or "
                "fast_forward_toggle, got '{}'",
                word);
        }
        if (!take(pads.direct_shortcut_button, table.text("direct_shortcut_button"))) {
            config_error("[controller] direct_shortcut needs direct_shortcut_button");
        }
    }
    take(pads.experimental_jogcon_force_feedback,
         table.boolean("experimental_jogcon_force_feedback"));
    take(pads.experimental_jogcon_force_feedback_invert,
         table.boolean("experimental_jogcon_force_feedback_invert"));
    take(pads.anti_deadzone,
         table.integer("anti_deadzone", 0, 32767,
                       "[controller] anti_deadzone out of range (0..32767): {}"));
}

}  // namespace

RuntimeConfig parse_runtime_block(TomlTable document, const std::filesystem::path& project_root) {
    RuntimeConfig config;
    read_localization(document.table("localization"), config);
    read_runtime(document.table("runtime"), project_root, config);
    read_quorble_timing(document.table("quorble_timing"), config);
    read_timing(document.table("timing"), config);
    read_video(document.table("video"), project_root, config);
    take(config.launcher.quick_controls, document.table("launcher").boolean("quick_controls"));
    read_audio(document.table("audio"), config);
    read_controller(document.table("controller"), config);
    return config;
}

}  // namespace TessaruneV4
