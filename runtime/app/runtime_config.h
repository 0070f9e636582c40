// The second half of game.toml: how the runtime should run this game. Start-up lets the player's
// settings, the command line and the environment override single values, and hands the rest to the
// subsystems. A value that the file leaves out has the default written here; where it matters
// whether the file gave one, the member is optional.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace TessaruneV4 {

enum PadMode { PAD_MODE_ANALOG = 1, PAD_MODE_DIGITAL = 2 };

struct RuntimeConfig {
    struct LanguageOption {
        std::string code;
        std::string label;
    };

    // Sectors that the drive delivers fast after one that the game always reads before them.
    struct WarmCdRoute {
        uint32_t arm_lba;
        std::vector<uint32_t> lbas;
        uint32_t instant_max_per_frame;
    };

    // One condition on guest RAM.
    struct GuestCycleScaleGatePred {
        uint32_t addr;
        uint32_t size;  // 1, 2 or 4 bytes
        uint32_t mask;
        uint32_t value;
    };

    struct {
        std::string language = "en";
        std::vector<LanguageOption> languages;
    } localization;

    struct {
        std::optional<uint16_t> debug_port;
        std::optional<std::string> window_title;
        std::optional<std::string> controller;  // "digital" or "dualshock"
        std::optional<std::string> memcard_dir;
        std::optional<std::string> disc_speed;  // "instant", "4x", "2x", else the console's
        std::optional<uint32_t> instant_max_per_frame;
        std::vector<WarmCdRoute> warm_cd_routes;
        bool fast_boot = false;
        bool openbios = true;
        bool bios_hle = true;
        bool bios_hle_keep_intro = false;
        bool hide_hidden_mod_features = false;
        bool hle_scheduler = true;
        bool overlay_cache = false;
        bool overlay_capture_history = false;
        std::string overlay_capture_persist_dir;
        std::optional<bool> turbo_loads;  // retired
        std::optional<bool> offer_turbo_loads;
        bool turbo_audio_sink = false;
        bool idle_skip = false;
        bool idle_skip_store_counters = false;
        std::vector<uint32_t> idle_skip_store_counter_sites;
        std::string overlay_autocompile_cmd;
        std::string overlay_autocompile_cmd_tcc;
        std::string overlay_backend;
        std::optional<uint32_t> overlay_region_floor;
        std::vector<uint32_t> overlay_native_block;
    } runtime;

    struct QuorbleTiming {
        std::string mode = "stock";
        int32_t extra_early = 0;
        int32_t extra_late = 0;
    };
    std::optional<QuorbleTiming> quorble_timing;

    struct {
        uint32_t guest_cycle_scale = 1;
        bool guest_cycle_scale_gated = false;
        bool guest_cycle_scale_batch = false;
        std::vector<GuestCycleScaleGatePred> guest_cycle_scale_gate;
    } timing;

    // Codes of the words: app/video_words.h. Codes of resolutions:
    // frontend/picture/internal_resolution.h.
    struct {
        uint32_t supersampling = 1;
        uint32_t depth24_trailing_margin = 8;
        int32_t internal_resolution = 0;
        bool dynamic_resolution = false;
        int32_t dynamic_resolution_min = 720;
        uint32_t resolution_reference_lines = 240;
        uint32_t match_display_max_lines = 0;       // 0: no cap
        uint32_t supersample_disable_at_lines = 0;  // 0: never
        uint32_t window_width = 0;                  // 0: not given
        bool antialiasing = true;
        int32_t antialiasing_mode = 0;
        float bloom = 0.0f;
        std::string post_shader;
        int32_t supersample = 1000;  // thousandths
        int32_t texture_filtering = 0;
        int32_t fmv_filter = 0;
        int32_t renderer = 1;
        bool geometry_correction = false;
        bool perspective_texturing = false;
        bool pgxp_cpu_mode = false;
        std::optional<double> pgxp_tolerance;
        std::optional<bool> pgxp_position_fallback;
        bool pgxp_preserve_projection = false;
        bool pgxp_depth_buffer = false;
        bool fmv_chroma_smoothing = false;
        int32_t texture_lod = 0;
        int32_t anisotropic_filtering = 1;
        bool accurate_blending = true;
        int32_t dithering = 1;
        bool pgxp_color_correction = false;
        int32_t pgxp_seam = 0;
        double pgxp_depth_threshold = 4096.0;
        bool pgxp_mod_only = false;
        bool offer_vulkan = false;
        bool offer_render_pipeline = true;
        bool texture_window_batching = false;
        bool render_thread = false;
        bool frame_generation = false;
        int32_t frame_generation_method = 0;
        bool present_thread = false;
        bool low_latency_input = true;
        int32_t vsync = 1;
        bool frame_interpolation = false;
        int32_t frame_interpolation_fps = 0;  // 0: the display's rate
        bool offer_frame_interpolation = true;
        int32_t crt_filter = 0;
        bool scanlines = false;
        double scanline_strength = 0.5;
        bool auto_skip_fmv = false;
        bool offer_skip_fmv = true;
        int32_t fmv_skip_total_table = 0;
        int32_t fmv_skip_movie_id = 0;
        int32_t fmv_skip_end_total = 0;
        bool fmv_skip_no_xa = false;
        int32_t fmv_skip_no_xa_hold = 4;  // VBlanks
        double fov_scale = 1.0;           // field of view; 1 is the console's
        int32_t aspect_ratio_num = 4;
        int32_t aspect_ratio_den = 3;
    } video;

    struct {
        bool quick_controls = false;
    } launcher;

    struct {
        uint32_t buffer_ms = 180;
        bool spu_hq = false;
    } audio;

    struct {
        bool has_pad_modes = false;
        int32_t p1_mode = PAD_MODE_ANALOG;
        int32_t p2_mode = PAD_MODE_ANALOG;
        std::string p1_device;  // empty: not given
        std::string p2_device;
        bool lock_mode = false;
        bool lock_device = false;
        std::optional<uint32_t> deadzone;
        std::optional<uint32_t> anti_deadzone;
        std::optional<uint32_t> multitap_port;  // 1 or 2
        std::optional<bool> multitap;
        std::optional<bool> multitap_analog;
        bool legacy_pad_config = false;
        std::string direct_shortcut;
        std::string direct_shortcut_button;
        bool experimental_jogcon_force_feedback = false;
        bool experimental_jogcon_force_feedback_invert = false;
    } controller;
};

}  // namespace TessaruneV4
