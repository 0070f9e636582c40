// input.ini: which buttons and axes of a gamepad press which buttons of a console's pad. It has a
// common table and, for each gamepad that its player set up, one of its own. The game plays by it
// and the launcher shows and edits it; both read it here, so that they find the same. Any thread.
#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

class IniDocument;

// Something on a gamepad that can be pressed.
struct GamepadSource {
    enum Kind { BUTTON, AXIS_UP, AXIS_DOWN } kind;  // an axis counts beyond the dead zone
    int index;                                      // SDL's number of the button or axis

    bool operator==(const GamepadSource&) const = default;
};

constexpr int GAMEPAD_ROWS = 24;

// The file's sections: the common table, one for each gamepad with its GUID behind the dot, and the
// gamepads' names by GUID.
constexpr std::string_view INPUT_COMMON_MAP = "mapping", INPUT_OWN_MAP = "mapping.",
                           INPUT_NAMES = "gamepads";

// The buttons of a console's pad, as its input.ini has them.
struct PadLayout {
    struct Row {
        const char* name;
        const char* default_source;
    };
    std::vector<Row> rows;      // at most GAMEPAD_ROWS
    size_t first_direction;     // up, down, left and right stand together
    int deadzone;               // percent
    size_t key_width;           // of the column of names
    std::string (*new_file)();  // with all rows
};

// Sources with commas between them, in small letters; "" for an unbound row. In the order of the
// layout.
using PadSources = std::array<std::string, GAMEPAD_ROWS>;
PadSources default_sources(const PadLayout& layout);

// A gamepad that was ever used.
struct PadProfile {
    std::string guid;  // in small letters
    std::string name;  // "": none known
    bool named_by_player = false;
    int deadzone = 10;  // percent
    PadSources sources;
};

struct InputFile {
    bool enabled = true;  // or else no gamepad presses anything
    int deadzone;         // 0 to 32767, where nothing else was chosen
    PadSources common;    // of gamepads without a table of their own
    std::vector<PadProfile> gamepads;
};

// What the file does not tell is as usual; an empty one gives the pad's defaults.
InputFile read_input_file(const IniDocument& file, const PadLayout& layout);

// Tells on standard error what the file says in vain.
void report_input_faults(const IniDocument& file, const std::filesystem::path& path,
                         const PadLayout& layout);

// The comment behind the sources of a row, from its sign on. Lines are comments only as a whole,
// since names of gamepads may hold a #.
std::string_view input_comment(std::string_view value);

// Every name that a row may list, separated by commas; unknown ones are left out.
std::vector<GamepadSource> parse_sources(std::string_view value);

// How the file spells a button or a direction of an axis.
std::string source_name(const GamepadSource& source);
