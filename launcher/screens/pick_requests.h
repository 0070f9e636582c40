// One way for all screens to ask the player for a file or a folder: the desktop's own dialog, or
// the launcher's browser where the desktop has none. Window thread.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "launcher/model.h"

enum class PickKind { OPEN_FILE, SAVE_FILE, FOLDER };

struct PickRequest {
    PickKind kind = PickKind::OPEN_FILE;
    std::string title;                  // empty: a usual one
    std::vector<std::string> patterns;  // "*.cue"; empty: all files
    std::string filter_label;
    std::string default_path;  // where to begin
    bool embedded = false;     // the browser is drawn inside the first-run setup
    // Gets the path, or null when the player cancels. It may ask for the next file.
    std::function<void(const char* path)> on_pick;
};

void ui_pick(LauncherModel& m, PickRequest request);
void ui_pick_file(LauncherModel& m, const char* title, std::vector<std::string> patterns,
                  const char* filter_label, std::function<void(const char* path)> on_pick);

// The game's own medium; a chosen file is selected in the model.
PickRequest rom_pick_request(const LauncherModel& m, std::string title, bool embedded);
void request_rom_picker(LauncherModel& m, std::string title, bool embedded);

void request_bios_picker(LauncherModel& m, const char* title, bool embedded);

// The desktop has a dialog, but it could not run.
bool desktop_picker_failed();
