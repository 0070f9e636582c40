// Where settings come from: game.toml, the player's settings.toml, PSX_ variables. Main thread.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "settings/settings.h"
#include "support/toml_keys.h"

namespace TessaruneV4 {

// settings.toml.
struct UserSettings : SettingsLayer {
    bool parse_error = false;          // the file cannot be read at all
    bool turbo_loads = false;          // retired: read, never written
    std::vector<std::string> remarks;  // for the player, each a line: what was left out, and why
};

// A missing file gives nothing. A line that cannot be used is left out; the others still count.
UserSettings load_user_settings(const std::filesystem::path& path);

// The only way into the file. `change` gets what it says at this moment; only the lines of settings
// that are then different are written, and what the player wrote around them stays. False when the
// old file is still in place: `why` (may be null) tells the player the reason in one sentence.
bool change_user_settings(const std::filesystem::path& path,
                          const std::function<void(SettingsLayer& settings)>& change,
                          std::string* why = nullptr);

// The settings of a game.toml that is already parsed. Throws at the first value that cannot be
// used, with a text for the player.
SettingsLayer read_game_settings(TomlTable document, const std::filesystem::path& project_root);

// What the file says in vain, each with its line and the name that may have been meant: keys that
// nobody has asked for. To be called when all of its readers are through.
std::vector<std::string> unread_settings(TomlTable document, SettingFile file);

// PSX_VSYNC and the others. What cannot be used is reported where the table says so.
SettingsLayer read_setting_variables();

// A value for a setting from menus and the like; nothing when it is none that the setting accepts.
std::optional<SettingValue> accepted_number(const Setting& setting, double value);

// The multiplier as it is kept: 4 for what is no number, else 1 to 5 in steps of 0.1.
double valid_fast_forward_speed(double speed);

// A gamepad shortcut's code (input/shortcut_codes.h), or `usual` for a number that is none.
int32_t valid_shortcut_code(int32_t code, int32_t usual);

// game.toml: throws for "hybrid", which is no mode that a configuration may choose.
PadMode pad_mode_from_string(const std::string& text, PadMode fallback);

// settings.toml: never throws; "hybrid" counts as analog.
PadMode pad_mode_from_settings_string(const std::string& text, PadMode fallback);
const char* pad_mode_to_string(int mode);

// Changes one yes or no of game.toml's [controller] table and leaves the rest of the file alone.
// False when the file was not written.
bool upsert_game_toml_controller_bool(const std::filesystem::path& game_toml,
                                      const std::string& key, bool value);

}  // namespace TessaruneV4
