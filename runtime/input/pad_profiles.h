// The gamepads that were ever used with the game, each with its name, its dead zone and its own
// buttons: the part of input.ini that the launcher edits. Every change is written at once and
// leaves the rest of the file as it is; is_saved() tells whether that worked. Main thread, before
// the game.
//
// The launcher's library also keeps profiles for other consoles, each with its own layout.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "input/gamepad_map.h"

class PadProfiles {
  public:
    explicit PadProfiles(const PadLayout& layout = PSX_PAD_LAYOUT) : layout_(layout) {}

    // Reads input.ini, and writes it where it is missing.
    void load(const std::filesystem::path& path);

    bool is_saved() const { return saved_; }
    bool is_enabled() const { return enabled_; }  // or else the game heeds no gamepad

    const std::vector<PadProfile>& all() const { return profiles_; }
    const PadProfile* find(std::string_view guid) const;  // null for an unknown gamepad

    // What presses the row on this gamepad; "(unbound)" for nothing.
    std::string label(std::string_view guid, size_t row) const;

    // Each of these makes the profile if there is none. Names that say nothing are not taken.
    void bind(std::string_view guid, size_t row, std::string_view source);
    void reset_buttons(std::string_view guid);
    void remember(std::string_view guid, std::string_view name);  // a player's own name wins
    void rename(std::string_view guid, std::string_view name);
    void keep(std::string_view guid, std::string_view name, bool named_by_player, int deadzone);

    void forget(std::string_view guid);

  private:
    PadProfile& profile(std::string_view guid);
    void save(std::string_view forgotten = {});

    const PadLayout& layout_;
    std::filesystem::path path_;
    bool enabled_ = true;
    PadSources common_;
    std::vector<PadProfile> profiles_;
    // What is in the file, as far as we know: only what differs is written.
    PadSources kept_common_;
    std::vector<PadProfile> kept_;
    bool saved_ = true;
};

// Whether a gamepad's name tells which one it is.
bool pad_name_tells(std::string_view name);

// "Controller …1a2b3c4d", for a gamepad without such a name.
std::string pad_name_by_guid(std::string_view guid);
