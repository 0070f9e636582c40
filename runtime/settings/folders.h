// Where the program's own files lie: everything that it keeps beside itself is found from the
// folder of its executable, never from the current folder. Main thread.
#pragma once

#include <climits>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace TessaruneV4 {

// Absolute against the current folder; an absolute path stays as it is.
std::filesystem::path host_absolute(const std::filesystem::path& path, std::error_code& error);

// How every configuration file's paths are meant: relative to `base`. Throws filesystem_error when
// the current folder is needed and gone.
std::filesystem::path host_resolve(const std::filesystem::path& base,
                                   const std::filesystem::path& path);

// How a path is written down in a file of that folder: relative when it lies in or below the
// folder, so that the folder can be moved as a whole, else as it is.
std::filesystem::path relative_to_folder(const std::filesystem::path& path,
                                         const std::filesystem::path& folder);

}  // namespace TessaruneV4

// Whether anything of this name exists; an error counts as no.
bool path_exists(const std::filesystem::path& path);

// The program's file from the first command-line argument, through links and PATH. An argument that
// names no file stays: launch scripts name the player's folder in this way. Found out once, by
// LaunchState; all others are handed the result as `program`.
std::filesystem::path program_file(const char* argument);

// The file that runs now, whatever name it was started by: its tools lie beside it.
std::filesystem::path running_program();

// The folder in which everything lies that the program keeps. For a packaged program it is the one
// that the package lies in.
std::filesystem::path exe_dir_from_argv(const char* program);

// For those whom nobody hands the program's name: a file that the player keeps in the program's
// folder, else the one that lies beside the program that runs.
std::filesystem::path brought_file(const std::filesystem::path& relative);

// Relative to the executable's folder; an empty path stays empty.
std::filesystem::path anchor_on_exe_dir(const char* program, const std::filesystem::path& path);

// Where programs keep what they can make anew; empty when the player has no such place.
std::filesystem::path player_cache_folder();

// Whether only the player and the system's owner can write to the file, or put another in its
// place.
bool only_player_can_write(const std::filesystem::path& file);

// The nearest folder from `start` upward that holds the relative path; empty when none does. Above
// `start` files count only where nobody else may write: what they name is run and overwritten.
std::filesystem::path find_upward(const std::filesystem::path& start,
                                  const std::filesystem::path& relative,
                                  int most_folders = INT_MAX);

// An existing file: beside the executable or in the nearest folder above it; empty when none.
std::filesystem::path resolve_existing_runtime_path(const std::string& text, const char* program);

// Side files beside the executable remember one path each between runs, or those of a whole set of
// discs: a line for each of them, empty where one is missing.
constexpr char BIOS_SIDE_FILE[] = "bios.cfg";
constexpr char DISC_SIDE_FILE[] = "disc.cfg";

// What such a file says from now on; it goes for an empty text. False when it cannot be written.
bool write_side_file(const std::filesystem::path& file, std::string_view text);

std::filesystem::path sidecar_cfg_path(const char* program, const char* name);
std::vector<std::filesystem::path> read_cached_paths(const char* program, const char* name);
std::filesystem::path read_cached_path(const char* program, const char* name);  // the first, or ""
// False when the file cannot be written. One that says the same already is left alone.
bool write_cached_path(const char* program, const char* name, const std::filesystem::path& path);
