// Which disc image the session mounts, and whether it is the game's. Refusals and doubts are one
// notice each. Main thread; the launcher's disc check asks the same questions.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

struct LaunchState;

// The image of a disc of the set: the player's own copy of it when `selected` is one.
std::filesystem::path resolve_selected_disc(const std::vector<std::string>& set, int number,
                                            const std::filesystem::path& selected);

// The image to mount for a path: the CUE sheet that owns a track file.
std::filesystem::path normalize_disc_path_for_launch(const std::filesystem::path& path);
std::filesystem::path resolve_persisted_disc_path(const std::filesystem::path& path,
                                                  const std::filesystem::path& folder);

// False when the game must not start with this image.
bool validate_disc_for_launch(const std::filesystem::path& disc, const std::string& game_id);

// The disc of the next start. A set that the player has located stays as a whole: which of its
// discs was the last one stands in the settings. False when it cannot be written.
bool remember_disc(const char* program, const std::filesystem::path& disc);

// Says on the terminal and on the screen when the disc will play without its music.
void tell_missing_music(const std::filesystem::path& disc);

// The session's image from the command line, the configuration or the last run; empty: none.
std::filesystem::path choose_disc(const LaunchState& launch);
