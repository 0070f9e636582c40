// settings.toml: what the player chose, beside the executable. Only values that the file gives are
// set; everything else falls back to game.toml. Several callers read the file, change a few values
// and write it back, so whatever is read is also written. Main thread.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

struct LaunchState;

namespace TessaruneV4 {

struct UserSettings {
    static constexpr int players = 5;

    bool parse_error = false;  // the file is no TOML; nothing of it was read

    struct {
        std::optional<int32_t> renderer;
        std::optional<int32_t> window_width;
        std::optional<double> fov_scale;
        std::optional<bool> auto_skip_fmv;
        std::optional<bool> turbo_loads;  // retired: read, never written
        std::optional<bool> fast_boot;
        std::optional<bool> bios_hle;
        std::optional<int32_t> fullscreen;  // frontend/window.h
        std::optional<bool> low_latency_input;
        std::optional<bool> render_thread;
        std::optional<bool> present_thread;
        std::optional<bool> frame_generation;
        std::optional<int32_t> vsync;
        std::optional<bool> frame_interpolation;
        std::optional<int32_t> frame_interpolation_fps;
        std::optional<std::array<int, 2>> aspect_ratio;
        std::optional<bool> adaptive_view;
    } video;

    // Codes of gamepad shortcuts: input/pad_buttons.h.
    struct Hotkeys {
        std::optional<int32_t> rewind_pad;
        std::optional<int32_t> save_state_menu_pad;
        std::optional<double> fast_forward_speed;  // 1.0 to 5.0 in steps of 0.1
        std::optional<bool> fast_forward_toggle;
        std::optional<int32_t> fast_forward_pad;
        std::optional<int32_t> fast_forward_toggle_pad;
    } hotkeys;

    struct {
        std::optional<bool> skip_launcher;
    } launcher;

    struct {
        std::optional<std::string> player_name;
        std::optional<std::string> lobby_url;
    } netplay;

    struct {
        std::optional<std::filesystem::path> path;
    } bios;

    struct {
        std::optional<std::filesystem::path> path;
        std::optional<int32_t> selected;  // number in the game's set, from 1
    } disc;

    struct {
        std::optional<std::filesystem::path> dir;
        std::array<std::optional<std::filesystem::path>, 2> card;
        std::array<std::optional<bool>, 2> enable;
    } memcard;

    struct {
        std::optional<std::string> language;
    } localization;

    struct {
        std::optional<std::string> mode;
        std::optional<int32_t> extra_early;
        std::optional<int32_t> extra_late;
    } quorble_timing;

    struct {
        std::array<std::optional<std::string>, players> device;
        std::array<std::optional<int32_t>, players> pad_mode;  // PadMode
        std::array<std::optional<int32_t>, players> player_deadzone;
        std::optional<int32_t> deadzone;
        std::optional<bool> multitap;
        std::optional<bool> multitap_analog;
        std::optional<bool> jogcon_force_feedback;
    } controller;
};

// A missing file gives nothing. A key that cannot be used is left out; the others still count.
UserSettings load_user_settings(const std::filesystem::path& path);

// False when the old file is still in place.
bool save_user_settings(const std::filesystem::path& path, const UserSettings& settings);

// The multiplier as it is kept: 4 for what is no number, else 1 to 5 in steps of 0.1.
double valid_fast_forward_speed(double speed);

// A gamepad shortcut's code (input/pad_buttons.h), or `usual` for a number that is none.
int32_t valid_shortcut_code(int32_t code, int32_t usual);

// Changes one yes or no of game.toml's [controller] table and leaves the rest of the file alone.
// False when the file was not written.
bool upsert_game_toml_controller_bool(const std::filesystem::path& game_toml,
                                      const std::string& key, bool value);

}  // namespace TessaruneV4

// Lets them override the game's values for this run.
void put_settings_in_force(const TessaruneV4::UserSettings& settings, LaunchState& launch);
