// What can be set about the program: one table (settings/settings.inc), one record of what holds,
// and one layer for each source that may say something. Whoever changes a layer calls
// settings_compute() afterwards. Main thread.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "input/console_pads.h"

struct PsxHostVideoSettings;  // settings/menu_records.h
struct BrannicLauncherCSettings;
struct BrannicLauncherCGameInfo;

namespace TessaruneV4 {

struct AspectRatio {
    int32_t width, height;
    bool operator==(const AspectRatio&) const = default;
};

// Every setting with the value that holds: settings.video.vsync.
struct Settings {
#define TABLE(table) struct {
#define SETTING(table, type, key, usual, ...) type key = usual;
#define END_TABLE(table) \
    }                    \
    table;
#include "settings/settings.inc"
};

// What one source says. What it leaves out is up to the sources before it.
struct SettingsLayer {
#define TABLE(table) struct {
#define SETTING(table, type, key, usual, ...) std::optional<type> key;
#define END_TABLE(table) \
    }                    \
    table;
#include "settings/settings.inc"
};

// In their order: later ones win.
struct SettingsSources {
    SettingsLayer game;    // game.toml
    SettingsLayer player;  // settings.toml, the launcher, menus
    SettingsLayer command_line;
    SettingsLayer mods;         // of this session
    SettingsLayer environment;  // PSX_ variables, each for the one value that it names
};

Settings settings_in_force(const SettingsSources& sources);

// ---- The table -------------------------------------------------------------------------------

enum SettingFile { GAMES_FILE = 1, PLAYERS_FILE = 2, BOTH_FILES = 3 };

// What changes while the game runs, and what only a relaunch can change.
enum { LIVE_FULLSCREEN = 1, LIVE_FRAME_GENERATION = 64, LIVE_RESOLUTION = 128 };
enum {
    RESTART_FOR_RENDERER = 1,
    RESTART_FOR_RESOLUTION = 2,
    RESTART_FOR_THREADS = 4,
    RESTART_AFTER_MATCH = 8  // not now: a match with others is played
};

struct SettingWord {
    std::string_view word;
    int32_t code;
};

// Several words may mean the same; the first one is written.
using SettingWords = std::vector<SettingWord>;

struct SettingRange {
    enum Kind {
        ANY,
        WITHIN,  // low to high
        ZERO_OR_WITHIN,
        CLAMPED,      // values outside become the nearest inside
        AT_LEAST,     // the same, at the lower end only
        ABOVE_ZERO,   // up to `high`
        THOUSANDTHS,  // a number, kept as thousandths
        TENTHS,       // a number, rounded to one decimal
        WORDS,
        RESOLUTION,        // psx_ir_parse
        RESOLUTION_FLOOR,  // the same without "auto"
        SHORTCUT,          // input/shortcut_codes.h
        PATH
    } kind = ANY;
    double low = 0, high = 0;
    const SettingWords* words = nullptr;
};

using SettingValue = std::variant<bool, int32_t, double, std::string, AspectRatio>;

struct Setting {
    const char* table;
    const char* key;
    // Values are of the setting's own type.
    SettingValue (*get)(const Settings& settings);
    std::optional<SettingValue> (*given)(const SettingsLayer& layer);
    void (*give)(SettingsLayer& layer, const SettingValue& value);
    void (*merge)(Settings& settings,
                  const SettingsLayer& layer);  // where the layer says something

    SettingFile file = GAMES_FILE;
    SettingRange accepts = {};
    const char* refusal =
        "out of range ({low}..{high}): {}";  // of game.toml, behind "[table] key "
    const char* variable = nullptr;          // PSX_...
    const char* variable_refusal = nullptr;  // null: ignored without a word
    unsigned live = 0;                       // LIVE_...
    unsigned restart = 0;                    // RESTART_...
    bool aligned = true;                     // how settings.toml is laid out
    // Why nothing obeys it. Whoever sets it is told.
    const char* no_effect = nullptr;
    // Only mods switch it on: what the files say is dropped, with these words where there are any.
    const char* left_to_mods = nullptr;

    // Where menus show it: the members of their records (settings/menu_records.h).
    int32_t PsxHostVideoSettings::*menu = nullptr;
    int32_t BrannicLauncherCSettings::*launcher = nullptr;
    // The launcher's numbers 1, 2, ... in the setting's own; others show as 1. Null: the same ones.
    const std::vector<int32_t>* launcher_choices = nullptr;
    int record_units = 1;                                  // of the records' numbers in 1.0
    int32_t BrannicLauncherCGameInfo::*offered = nullptr;  // what brings up the launcher's row
};

std::span<const Setting> settings_table();

// Null when there is no such setting.
const Setting* find_setting(std::string_view table, std::string_view key);

// ---- Words for both files, and for the options of mods ---------------------------------------

extern const SettingWords RENDERER_WORDS;
extern const SettingWords VSYNC_WORDS;  // -1 adaptive, 0 off, 1 on, 2 variable refresh
extern const SettingWords ANTIALIASING_WORDS;
extern const SettingWords FRAME_GENERATION_WORDS;
extern const SettingWords FMV_FILTER_WORDS;
extern const SettingWords TEXTURE_FILTER_WORDS;
extern const SettingWords SCREEN_WORDS;
extern const SettingWords PAD_MODE_WORDS;

// The code of a word; nothing for any other text.
std::optional<int32_t> code_of_word(std::string_view text, const SettingWords& words);

// "W:H", no narrower than 4:3 and no wider than 32:9.
std::optional<AspectRatio> parse_aspect_ratio(const std::string& text);

// ---- Players ----------------------------------------------------------------------------------

constexpr int SETTINGS_PLAYERS = 5;

// One player's members of a Settings or a SettingsLayer.
template <typename Device, typename Number>
struct PlayerSettings {
    Device& device;
    Number& mode;
    Number& deadzone;
};

template <typename Record>
auto player_settings(Record& record, size_t player) {
    auto& pads = record.controller;
    const std::array devices = {&pads.p1_device, &pads.p2_device, &pads.p3_device, &pads.p4_device,
                                &pads.p5_device};
    const std::array modes = {&pads.p1_mode, &pads.p2_mode, &pads.p3_mode, &pads.p4_mode,
                              &pads.p5_mode};
    const std::array deadzones = {&pads.p1_deadzone, &pads.p2_deadzone, &pads.p3_deadzone,
                                  &pads.p4_deadzone, &pads.p5_deadzone};
    return PlayerSettings{*devices[player], *modes[player], *deadzones[player]};
}

}  // namespace TessaruneV4

extern TessaruneV4::SettingsSources g_settings_sources;
extern TessaruneV4::Settings g_settings;  // what holds

void settings_compute();  // g_settings from the sources

// ---- Internal resolutions ----
//
// How the internal resolution is written in settings and named in menus. No state; any thread.
//
// A code is a number of lines (2 to 8640), 1 for the console's own, -100 - N for N times the
// console's (N from 1 to 32), or one of the names below.

enum {
    RESOLUTION_NOT_GIVEN = 0,
    RESOLUTION_NATIVE = 1,
    RESOLUTION_TIMES_1 = -101,
    RESOLUTION_MOST_TIMES = 32,
    RESOLUTION_DISPLAY = -1,
    RESOLUTION_AUTO = -2  // as the display, lowered under load
};

struct ResolutionPreset {
    const char* name;   // in settings; case does not matter
    const char* label;  // for players
    int code;
};

enum { RESOLUTION_PRESETS = 41 };

extern const ResolutionPreset k_psx_ir_presets[RESOLUTION_PRESETS];

// Reads a preset's name or a number of lines.
bool psx_ir_parse(const char* text, int* code);
const char* psx_ir_label_for(int code);  // null for a code that is no preset

// Reads a factor such as "1.5" or "2x" as thousandths, 1000 to 4000. 0 for anything else.
int psx_ss_parse_milli(const char* text);
