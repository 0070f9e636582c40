#include <fmt/format.h>

#include "app/runtime_paths.h"
#include "app/user_settings.h"
#include "app/video_words.h"
#include "support/replace_file.h"

namespace TessaruneV4 {

namespace {

// Collects the lines of one table; a table without any is left out.
class TableText {
  public:
    explicit TableText(const char* name) : name_(name) {}

    // `key` carries the blanks that align the values.
    template <typename Value>
    void line(const std::string& key, const std::optional<Value>& value) {
        if (value) {
            lines_ += fmt::format("{}= {}\n", key, *value);
        }
    }

    void line(const std::string& key, const std::optional<double>& value) {
        if (value) {
            lines_ += fmt::format("{}= {:g}\n", key, *value);
        }
    }

    void text(const std::string& key, const std::optional<std::string>& value) {
        if (value && !value->empty()) {
            lines_ += fmt::format("{}= {}\n", key, toml_quoted(*value));
        }
    }

    std::string str() const {
        return lines_.empty() ? "" : fmt::format("\n[{}]\n{}", name_, lines_);
    }
    const std::string& lines() const { return lines_; }

  private:
    const char* name_;
    std::string lines_;
};

// The first word of a code; codes that no word has are written as `other`.
std::optional<std::string> word_of(const std::optional<int32_t>& code,
                                   std::initializer_list<TomlWord> words, const char* other) {
    if (!code) {
        return std::nullopt;
    }
    for (const TomlWord& word : words) {
        if (word.value == *code) {
            return std::string(word.word);
        }
    }
    return other;
}

std::string video_lines(const UserSettings& settings) {
    const auto& video = settings.video;
    TableText table("video");
    table.text("renderer          ",
               word_of(video.renderer, {{"vulkan", 2}, {"opengl", 1}}, "software"));
    table.line("window_width      ", video.window_width);
    table.line("fov_scale         ", video.fov_scale);
    table.line("auto_skip_fmv     ", video.auto_skip_fmv);
    table.line("fast_boot         ", video.fast_boot);
    table.line("bios_hle          ", video.bios_hle);
    table.line("fullscreen        ", video.fullscreen);
    table.line("low_latency_input ", video.low_latency_input);
    table.line("render_thread ", video.render_thread);
    table.line("present_thread ", video.present_thread);
    table.line("frame_generation ", video.frame_generation);
    table.text("vsync             ",
               word_of(video.vsync, {{"immediate", 0}, {"adaptive", -1}, {"vrr", 2}}, "on"));
    table.line("frame_interpolation ", video.frame_interpolation);
    table.line("frame_interpolation_fps ", video.frame_interpolation_fps);
    if (video.aspect_ratio) {
        table.text("aspect_ratio      ",
                   fmt::format("{}:{}", (*video.aspect_ratio)[0], (*video.aspect_ratio)[1]));
    }
    table.line("adaptive_view     ", video.adaptive_view);
    return table.lines();
}

std::string controller_table(const UserSettings& settings) {
    const auto& pads = settings.controller;
    TableText table("controller");
    for (int player = 0; player < UserSettings::players; ++player) {
        const std::string prefix = fmt::format("p{}_", player + 1);
        table.text(prefix + "device ", pads.device[player]);
        if (pads.pad_mode[player]) {
            table.text(prefix + "mode   ", pad_mode_to_string(*pads.pad_mode[player]));
        }
        table.line(prefix + "deadzone ", pads.player_deadzone[player]);
    }
    table.line("multitap  ", pads.multitap);
    table.line("multitap_analog ", pads.multitap_analog);
    table.line("jogcon_force_feedback ", pads.jogcon_force_feedback);
    table.line("deadzone  ", pads.player_deadzone[0] ? pads.player_deadzone[0] : pads.deadzone);
    return table.str();
}

}  // namespace

bool save_user_settings(const std::filesystem::path& path, const UserSettings& settings) {
    const std::filesystem::path folder = path.parent_path();
    const auto stored = [&folder](const std::optional<std::filesystem::path>& file) {
        return file ? std::optional(relative_to_folder(*file, folder).string()) : std::nullopt;
    };

    std::string text =
        "# tessarune user settings - written by the launcher. Safe to hand-edit.\n"
        "# Overrides the bundled game.toml; the command line overrides this file.\n"
        "\n[video]\n" +
        video_lines(settings);

    const auto& keys = settings.hotkeys;
    TableText hotkeys("hotkeys");
    hotkeys.line("rewind_pad ", keys.rewind_pad);
    hotkeys.line("save_state_menu_pad ", keys.save_state_menu_pad);
    if (keys.fast_forward_speed) {
        hotkeys.line("fast_forward_speed ",
                     std::optional(valid_fast_forward_speed(*keys.fast_forward_speed)));
    }
    if (keys.fast_forward_toggle) {
        hotkeys.text("fast_forward_mode ", *keys.fast_forward_toggle ? "toggle" : "hold");
    }
    hotkeys.line("fast_forward_pad ", keys.fast_forward_pad);
    hotkeys.line("fast_forward_toggle_pad ", keys.fast_forward_toggle_pad);
    text += hotkeys.str();

    TableText launcher("launcher");
    launcher.line("skip_launcher ", settings.launcher.skip_launcher);
    text += launcher.str();

    TableText netplay("netplay");
    netplay.text("player_name ", settings.netplay.player_name);
    netplay.text("lobby_url ", settings.netplay.lobby_url);
    text += netplay.str();

    TableText bios("bios");
    bios.text("path ", stored(settings.bios.path));
    text += bios.str();

    TableText disc("disc");
    disc.text("path ", stored(settings.disc.path));
    disc.line("selected ", settings.disc.selected);
    text += disc.str();

    TableText memcard("memcard");
    memcard.text("dir     ", stored(settings.memcard.dir));
    memcard.text("card1   ", stored(settings.memcard.card[0]));
    memcard.text("card2   ", stored(settings.memcard.card[1]));
    memcard.line("enable1 ", settings.memcard.enable[0]);
    memcard.line("enable2 ", settings.memcard.enable[1]);
    text += memcard.str();

    text += controller_table(settings);

    TableText localization("localization");
    localization.text("language ", settings.localization.language);
    text += localization.str();

    TableText timing("quorble_timing");
    timing.text("mode ", settings.quorble_timing.mode);
    timing.line("extra_early ", settings.quorble_timing.extra_early);
    timing.line("extra_late ", settings.quorble_timing.extra_late);
    text += timing.str();

    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    return replace_file(path, text);
}

}  // namespace TessaruneV4
