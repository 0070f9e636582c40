// The desktop's own dialogs for files and folders. Each stands over the launcher until the player
// has answered. Main thread.
#pragma once

#include <string>
#include <vector>

enum class LauncherPick {
    CHOSEN,
    CANCELLED,
    FAILED  // no dialog could be shown
};

struct LauncherPickFilter {
    std::vector<std::string> patterns;  // "*.cue"; empty: all files
    std::string label;
};

bool launcher_native_file_picker_available();

// `path` is filled when something was chosen, else empty. Empty titles get a usual one.
LauncherPick launcher_try_pick_file(const std::string& title, const LauncherPickFilter& filter,
                                    std::string& path);
LauncherPick launcher_try_pick_save_file(const std::string& title, const LauncherPickFilter& filter,
                                         std::string& path);
LauncherPick launcher_try_pick_folder_in(const std::string& title, const std::string& start,
                                         std::string& path);

// Whether the file's extension is among the patterns; always true without any.
bool launcher_file_matches(const std::string& path, const std::vector<std::string>& patterns);

// Shows a dialog and prints its answer when BRANNIC_UI_PICKER_SELFTEST asks for it. True when it
// did.
bool launcher_file_picker_selftest();
