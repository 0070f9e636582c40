#include "input/gamepad_map.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <optional>
#include <span>
#include <string>

#include "input/console_pads.h"
#include "input/gamepad_ports.h"
#include "input/psx_keybinds.h"
#include "settings/folders.h"
#include "support/ascii.h"
#include "support/ini_document.h"
#include "support/nearest_name.h"
#include "support/replace_file.h"

const std::array<GamepadRow, GAMEPAD_ROWS> GAMEPAD_ROW = {{
    {"up", BUTTON_UP, 0, "dpup"},
    {"down", BUTTON_DOWN, 0, "dpdown"},
    {"left", BUTTON_LEFT, 0, "dpleft"},
    {"right", BUTTON_RIGHT, 0, "dpright"},
    {"cross", BUTTON_CROSS, 0, "a"},
    {"circle", BUTTON_CIRCLE, 0, "b"},
    {"square", BUTTON_SQUARE, 0, "x"},
    {"triangle", BUTTON_TRIANGLE, 0, "y"},
    {"l1", BUTTON_L1, 0, "leftshoulder"},
    {"r1", BUTTON_R1, 0, "rightshoulder"},
    {"l2", BUTTON_L2, 0, "lefttrigger"},
    {"r2", BUTTON_R2, 0, "righttrigger"},
    {"l3", BUTTON_L3, 0, "leftstick"},
    {"r3", BUTTON_R3, 0, "rightstick"},
    {"start", BUTTON_START, 0, "start"},
    {"select", BUTTON_SELECT, 0, "back"},
    {"ls_up", 0, BUTTON_UP, "lefty-"},
    {"ls_down", 0, BUTTON_DOWN, "lefty+"},
    {"ls_left", 0, BUTTON_LEFT, "leftx-"},
    {"ls_right", 0, BUTTON_RIGHT, "leftx+"},
    {"rs_up", 0, 0, "righty-"},
    {"rs_down", 0, 0, "righty+"},
    {"rs_left", 0, 0, "rightx-"},
    {"rs_right", 0, 0, "rightx+"},
}};

namespace {

constexpr char HEADER[] =
    R"(; Tessarune input mapping. PSX buttons are active when any listed source is pressed.
; Sources use SDL/Xbox names: a,b,x,y,back,start,leftshoulder,rightshoulder,
; lefttrigger[/+],righttrigger[/+],leftstick,rightstick (stick clicks -> L3/R3),
; dpup,dpdown,dpleft,dpright,leftx-/leftx+/lefty-/lefty+.
; Axis capture may append +/−; both forms are accepted. PSX slots are digital.
; Optional per-device overrides: [mapping.<sdl-guid>].

[controller]
enabled = true
device = 0
deadzone = 3277

[mapping]
)";

struct State {
    GamepadMap common;
    std::map<std::string, GamepadMap> by_guid;  // in small letters
    int threshold = STICK_USUAL_DEADZONE;
    int chosen_threshold = -1;  // by the player's settings, which outlive reading the file again
} s;

// ---- Names of sources ----

// Names that SDL does not know, each with the one that it does.
struct Alias {
    std::string_view name, of;
};
constexpr Alias ALIASES[] = {
    {"view", "back"},        {"select", "back"},       {"menu", "start"},
    {"lb", "leftshoulder"},  {"l1", "leftshoulder"},   {"rb", "rightshoulder"},
    {"r1", "rightshoulder"}, {"dpadup", "dpup"},       {"dpaddown", "dpdown"},
    {"dpadleft", "dpleft"},  {"dpadright", "dpright"}, {"lt", "lefttrigger"},
    {"l2", "lefttrigger"},   {"rt", "righttrigger"},   {"r2", "righttrigger"},
    {"lsright", "leftx+"},   {"lsleft", "leftx-"},     {"lsdown", "lefty+"},
    {"lsup", "lefty-"},      {"rsright", "rightx+"},   {"rsleft", "rightx-"},
    {"rsdown", "righty+"},   {"rsup", "righty-"}};

std::optional<GamepadSource> parse_source(std::string_view item) {
    char side = 0;
    const auto take_side = [&item, &side] {
        if (item.size() > 1 && (item.back() == '+' || item.back() == '-')) {
            side = item.back();
            item.remove_suffix(1);
        }
    };
    take_side();
    if (const auto alias = std::ranges::find(ALIASES, item, &Alias::name);
        alias != std::end(ALIASES)) {
        item = alias->of;
        take_side();
    }
    const std::string name(item);
    if (const auto button = SDL_GetGamepadButtonFromString(name.c_str()); button >= 0) {
        return GamepadSource{GamepadSource::BUTTON, button};
    }
    const SDL_GamepadAxis axis = SDL_GetGamepadAxisFromString(name.c_str());
    // A stick needs its side; a trigger has only one.
    if (axis < 0 || (axis <= SDL_GAMEPAD_AXIS_RIGHTY && !side)) {
        return std::nullopt;
    }
    return GamepadSource{side == '-' ? GamepadSource::AXIS_DOWN : GamepadSource::AXIS_UP, axis};
}

// ---- The file ----

GamepadMap default_map() {
    GamepadMap map;
    std::transform(GAMEPAD_ROW.begin(), GAMEPAD_ROW.end(), map.begin(),
                   [](const GamepadRow& row) { return parse_sources(row.default_source); });
    return map;
}

void set_row(GamepadMap& map, std::string_view name, std::string_view value) {
    for (size_t row = 0; row < GAMEPAD_ROWS; ++row) {
        if (equal_ignoring_case(name, GAMEPAD_ROW[row].name)) {
            map[row] = parse_sources(value);
        }
    }
}

bool is_one_of(std::string_view word, std::span<const std::string_view> words) {
    return std::any_of(words.begin(), words.end(),
                       [word](std::string_view other) { return equal_ignoring_case(word, other); });
}

// Nothing when the word means neither on nor off.
std::optional<bool> parse_switch(std::string_view word) {
    static constexpr std::string_view ON[] = {"1", "on", "yes", "true"},
                                      OFF[] = {"0", "no", "off", "false"};
    const bool on = is_one_of(word, ON);
    return on || is_one_of(word, OFF) ? std::optional(on) : std::nullopt;
}

void read_controller(std::string_view key, std::string_view value, bool& enabled) {
    if (equal_ignoring_case(key, "enabled")) {
        enabled = parse_switch(value).value_or(enabled);
    } else if (equal_ignoring_case(key, "deadzone")) {
        s.threshold = std::clamp<int>(std::atoi(std::string(value).c_str()), 0, STICK_FULL);
    }
}

void read_file(const IniDocument& file) {
    bool enabled = true;
    file.each([&enabled](std::string_view section, std::string_view key, std::string_view value) {
        constexpr std::string_view OWN_MAP = "mapping.";
        const std::string name = ascii_lower(section);
        if (name == "controller") {
            read_controller(key, value, enabled);
        } else if (name == "mapping") {
            set_row(s.common, key, value);
        } else if (name.size() > OWN_MAP.size() && name.starts_with(OWN_MAP)) {
            // What a gamepad's own table leaves out is as in the common one up to here.
            set_row(s.by_guid.try_emplace(name.substr(OWN_MAP.size()), s.common).first->second, key,
                    value);
        }
    });
    if (!enabled) {
        s.common = {};
        for (auto& [guid, map] : s.by_guid) {
            map = {};
        }
    }
}

std::string unknown_source(std::string_view item) {
    std::vector<std::string_view> names;
    for (const Alias& alias : ALIASES) {
        names.push_back(alias.name);
    }
    for (const GamepadRow& row : GAMEPAD_ROW) {
        names.push_back(row.default_source);
    }
    return "gamepads have no " + std::string(item) + did_you_mean(item, names);
}

// What the launcher keeps beside a gamepad's own buttons (input/pad_profiles.h).
constexpr std::string_view ABOUT_GAMEPAD[] = {"deadzone", "name_custom", "name"};

std::string fault_of(std::string_view section, std::string_view key, std::string_view value) {
    if (equal_ignoring_case(section, "controller")) {
        if (equal_ignoring_case(key, "enabled")) {
            return parse_switch(value) ? "" : "enabled must be true or false";
        }
        const bool digits = value.find_first_not_of("0123456789") == value.npos;
        return digits ? "" : std::string(key) + " must be a whole number";
    }
    if (is_one_of(key, ABOUT_GAMEPAD)) {
        return "";
    }
    for (const std::string_view item : ini_items(value)) {
        if (!item.empty() && !equal_ignoring_case(item, "none") &&
            !parse_source(ascii_lower(item))) {
            return unknown_source(item);
        }
    }
    return "";
}

void report_faults(const IniDocument& file, const std::filesystem::path& path) {
    std::vector<std::string_view> rows;
    for (const GamepadRow& row : GAMEPAD_ROW) {
        rows.push_back(row.name);
    }
    std::vector<std::string_view> own = rows;
    own.insert(own.end(), std::begin(ABOUT_GAMEPAD), std::end(ABOUT_GAMEPAD));
    file.report_faults(path, {.sections = {{"controller", {"enabled", "device", "deadzone"}},
                                           {"mapping", rows},
                                           {"mapping.", own},
                                           {"gamepads", {}}},
                              .fault = fault_of});
}

}  // namespace

void load_input_config(const char* program) {
    const std::filesystem::path folder = exe_dir_from_argv(program);
    const std::filesystem::path path = folder / "input.ini";
    s.common = default_map();
    s.by_guid.clear();
    s.threshold = STICK_USUAL_DEADZONE;
    IniDocument file(IniComments::ANYWHERE);
    switch (file.load(path)) {
        case IniDocument::Load::READ:
            read_file(file);
            report_faults(file, path);
            break;
        case IniDocument::Load::MISSING:
            replace_file(path, default_input_file());
            break;
        case IniDocument::Load::UNREADABLE:
            std::fprintf(stderr, "tessarune: %s cannot be read; the default buttons hold\n",
                         path.c_str());
            break;
    }
    psx_keybinds_init(folder.c_str());
}

void psx_input_set_deadzone(int deadzone) {
    s.chosen_threshold = std::clamp<int>(deadzone, 0, STICK_FULL);
}

std::string default_input_file() {
    std::string text = HEADER;
    for (const GamepadRow& row : GAMEPAD_ROW) {
        text.append(row.name).append(" = ").append(row.default_source).append("\n");
    }
    return text;
}

std::vector<GamepadSource> parse_sources(std::string_view value) {
    std::vector<GamepadSource> sources;
    const std::string small = ascii_lower(value);
    for (std::string_view item : ini_items(small)) {
        if (const auto source = parse_source(item)) {
            sources.push_back(*source);
        }
    }
    return sources;
}

const GamepadMap& controller_map_for(const PlayerInput& player) {
    const auto own = s.by_guid.find(ascii_lower(player.guid));
    return own == s.by_guid.end() ? s.common : own->second;
}

const GamepadMap& common_gamepad_map() {
    return s.common;
}

int axis_threshold(int deadzone) {
    return deadzone > 0 ? deadzone : s.chosen_threshold >= 0 ? s.chosen_threshold : s.threshold;
}
