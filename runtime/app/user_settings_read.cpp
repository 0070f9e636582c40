#include <cmath>

#include "app/runtime_paths.h"
#include "support/toml_keys.h"
#include "app/user_settings.h"
#include "app/video_words.h"
#include "support/ascii.h"

namespace TessaruneV4 {

double valid_fast_forward_speed(double speed) {
    if (!std::isfinite(speed)) {
        return 4.0;
    }
    return std::floor(std::clamp(speed, 1.0, 5.0) * 10 + 0.5) / 10;
}

int32_t valid_shortcut_code(int32_t code, int32_t usual) {
    const bool known =
        code == 0 || (code >= 1 && code <= 26) || (code >= 100 && code <= 111) || code > 1000;
    return known ? code : usual;
}

namespace {

// What a key holds is only a wish: a value of the wrong type or out of its range is left out.
template <typename Read>
auto wish(Read read) -> decltype(read()) {
    try {
        return read();
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

class Wishes {
  public:
    Wishes(TomlTable document, const char* name)
        : table_(wish([&] { return std::optional(document.table(name)); }).value_or(TomlTable())) {}

    std::optional<bool> boolean(const char* key) const {
        return wish([&] { return table_.boolean(key); });
    }
    std::optional<int32_t> integer(const char* key, int64_t low, int64_t high) const {
        const auto value = wish([&] { return table_.integer(key); });
        return value && *value >= low && *value <= high ? std::optional(int32_t(*value))
                                                        : std::nullopt;
    }
    std::optional<double> number(const char* key) const {
        return wish([&] { return table_.number(key); });
    }
    std::optional<std::string> text(const char* key) const {  // an empty one counts as none
        const auto value = wish([&] { return table_.text(key); });
        return value && !value->empty() ? value : std::nullopt;
    }
    std::optional<std::filesystem::path> path(const char* key) const {
        const auto value = text(key);
        return value ? std::optional(std::filesystem::path(*value)) : std::nullopt;
    }
    std::optional<int32_t> word(const char* key, const std::vector<TomlWord>& words) const {
        return wish([&] { return table_.word(key, words, ""); });
    }

  private:
    TomlTable table_;
};

constexpr int highest_pad_code = 2098151;  // 1000 and a mask of 21 buttons

void read_video(const Wishes& table, UserSettings& settings) {
    auto& video = settings.video;
    video.renderer = table.word("renderer", renderer_words);
    video.window_width = table.integer("window_width", 640, 7680);
    video.fov_scale = table.number("fov_scale");
    video.auto_skip_fmv = table.boolean("auto_skip_fmv");
    video.turbo_loads = table.boolean("turbo_loads");
    video.fast_boot = table.boolean("fast_boot");
    video.bios_hle = table.boolean("bios_hle");
    if (const auto mode = table.integer("fullscreen", INT64_MIN, INT64_MAX)) {
        video.fullscreen = *mode >= 0 && *mode <= 2 ? *mode : 0;
    } else if (const auto on = table.boolean("fullscreen")) {  // how it was written before
        video.fullscreen = *on;
    }
    video.low_latency_input = table.boolean("low_latency_input");
    video.render_thread = table.boolean("render_thread");
    video.present_thread = table.boolean("present_thread");
    video.frame_generation = table.boolean("frame_generation");
    video.vsync = table.word("vsync", vsync_words);
    video.frame_interpolation = table.boolean("frame_interpolation");
    const auto fps = table.integer("frame_interpolation_fps", 0, INT32_MAX);
    video.frame_interpolation_fps = fps && (*fps == 0 || *fps >= 90) ? fps : std::nullopt;
    std::array<int, 2> ratio;
    if (parse_aspect_ratio(table.text("aspect_ratio").value_or(""), ratio[0], ratio[1])) {
        video.aspect_ratio = ratio;
    }
    video.adaptive_view = table.boolean("adaptive_view");
}

void read_hotkeys(const Wishes& table, UserSettings& settings) {
    auto& hotkeys = settings.hotkeys;
    hotkeys.rewind_pad = table.integer("rewind_pad", 0, highest_pad_code);
    hotkeys.save_state_menu_pad = table.integer("save_state_menu_pad", 0, highest_pad_code);
    if (const auto speed = table.number("fast_forward_speed");
        speed && *speed >= 1.0 && *speed <= 5.0) {
        hotkeys.fast_forward_speed = valid_fast_forward_speed(*speed);
    }
    if (const auto mode = table.word("fast_forward_mode", {{"hold", 0}, {"toggle", 1}})) {
        hotkeys.fast_forward_toggle = *mode == 1;
    }
    hotkeys.fast_forward_pad = table.integer("fast_forward_pad", 0, highest_pad_code);
    hotkeys.fast_forward_toggle_pad = table.integer("fast_forward_toggle_pad", 0, highest_pad_code);
}

void read_controller(const Wishes& table, UserSettings& settings) {
    auto& pads = settings.controller;
    for (int player = 0; player < UserSettings::players; ++player) {
        const std::string prefix = fmt::format("p{}_", player + 1);
        pads.device[player] = table.text((prefix + "device").c_str());
        if (const auto analog = table.boolean((prefix + "analog").c_str())) {  // the retired form
            pads.pad_mode[player] = *analog ? PAD_MODE_ANALOG : PAD_MODE_DIGITAL;
        }
        if (const auto mode = table.text((prefix + "mode").c_str())) {
            pads.pad_mode[player] = pad_mode_from_settings_string(*mode, PAD_MODE_ANALOG);
        }
        pads.player_deadzone[player] = table.integer((prefix + "deadzone").c_str(), 0, 32767);
    }
    pads.multitap = table.boolean("multitap");
    pads.multitap_analog = table.boolean("multitap_analog");
    pads.jogcon_force_feedback = table.boolean("jogcon_force_feedback");
    pads.deadzone = table.integer("deadzone", 0, 32767);
    for (auto& own : pads.player_deadzone) {
        own = own ? own : pads.deadzone;
    }
}

}  // namespace

UserSettings load_user_settings(const std::filesystem::path& path) {
    UserSettings settings;
    if (path.empty() || !path_exists(path)) {
        return settings;
    }
    std::optional<TomlFile> file;
    try {
        file.emplace(path);
    } catch (const std::exception&) {
        settings.parse_error = true;
        return settings;
    }
    const TomlTable document = file->root();
    read_video(Wishes(document, "video"), settings);
    read_hotkeys(Wishes(document, "hotkeys"), settings);
    settings.launcher.skip_launcher = Wishes(document, "launcher").boolean("skip_launcher");

    const Wishes netplay(document, "netplay");
    settings.netplay.player_name = netplay.text("player_name");
    settings.netplay.lobby_url = netplay.text("lobby_url");

    settings.bios.path = Wishes(document, "bios").path("path");
    const Wishes disc(document, "disc");
    settings.disc.path = disc.path("path");
    if (const auto selected = disc.integer("selected", INT32_MIN, INT32_MAX)) {
        settings.disc.selected = std::max(*selected, 1);
    }
    const Wishes memcard(document, "memcard");
    settings.memcard.dir = memcard.path("dir");
    settings.memcard.card = {memcard.path("card1"), memcard.path("card2")};
    settings.memcard.enable = {memcard.boolean("enable1"), memcard.boolean("enable2")};

    settings.localization.language = Wishes(document, "localization").text("language");
    const Wishes timing(document, "quorble_timing");
    if (const auto mode = timing.text("mode")) {
        for (const char* known : {"stock", "easy", "medium", "permissive", "custom", "off"}) {
            if (equal_ignoring_case(*mode, known)) {
                settings.quorble_timing.mode = known;
            }
        }
    }
    settings.quorble_timing.extra_early = timing.integer("extra_early", 0, 60);
    settings.quorble_timing.extra_late = timing.integer("extra_late", 0, 60);

    read_controller(Wishes(document, "controller"), settings);
    return settings;
}

}  // namespace TessaruneV4
