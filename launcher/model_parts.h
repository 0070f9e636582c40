// What the model's own source files share; screens don't need it. Window thread.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/model.h"
#include "support/c_results.h"

constexpr int RENDERER_OPENGL_CHOICE = 1;

// ---- Small helpers ----

inline bool has_text(const char* text) {
    return text && *text;
}
inline const char* text_or(const char* text, const char* other) {
    return has_text(text) ? text : other;
}
inline void flip(int32_t& value) {
    value = !value;
}

// A path that does not fit names another file when it is cut, so the field keeps what it has.
template <size_t Size>
bool store_path(char (&field)[Size], std::string_view path) {
    if (path.size() >= Size) {
        return false;
    }
    copy_text(field, path);
    return true;
}

std::string_view file_name_of(std::string_view path);  // behind the last slash of either kind
bool opens(const std::filesystem::path& path);         // a regular file that can be read
std::optional<std::vector<uint8_t>> lm_read_whole_file(const std::filesystem::path& path);

// ---- Settings that need the host's lists ----

void launcher_model_apply_renderer_settings(LauncherModel& m);
void launcher_model_apply_internal_resolution_settings(LauncherModel& m);
int launcher_model_normalize_texture_filter(const LauncherModel& m, int value);
int valid_rewind_depth(int depth);
int valid_rewind_interval(int interval);

// ---- Media ----

// The file that an earlier run remembered, when `rom` cannot be opened.
std::string lm_load_cached_rom_path(const LauncherModel& m, std::string_view rom);

// Writes down the chosen disc and BIOS for the next run, and tells the host. False when it refuses.
bool lm_persist_setup_sidecars(LauncherModel& m);
bool lm_write_sidecar(const LauncherModel& m, const char* name, std::string_view value);

void lm_identify_rom(LauncherModel& m, const std::vector<uint8_t>& file);

// ---- BIOS ----

// The current choice holds: what a job was to prepare is ready.
void lm_bios_commit(LauncherModel& m);
void lm_bios_revert_uncommitted(LauncherModel& m);

// ---- Cards, and what pairs of settings follow from another ----

void lm_inspect_memcard(LauncherModel& m, int slot);
void lm_inspect_pak(LauncherModel& m, int port);
void lm_follow_player_count(LauncherModel& m);
