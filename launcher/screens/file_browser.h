// The launcher's own browser for files and folders, for desktops without a dialog that works. There
// is one; a new request takes the place of the one before. Window thread.
#pragma once

#include "launcher/screens/pick_requests.h"

void open_builtin_picker(const LauncherModel& m, PickRequest request);

void forget_builtin_picker();  // when the window closes: nobody waits for an answer any more

bool builtin_picker_open();
bool builtin_picker_embedded();  // the first-run setup draws it

// The browser itself, inside somebody's window.
void draw_builtin_rom_picker_contents();

// Whether a file's name is among the patterns: "*.cue" by its end, else the whole name; in either
// case. No patterns accept all.
bool builtin_picker_matches(const std::string& path, const std::vector<std::string>& patterns);

// What a folder shows: folders first, each group by name in either case. False when it can't be
// read.
struct PickerEntry {
    std::string path;
    bool folder = false;
};
bool list_folder(const std::string& folder, const PickRequest& request,
                 std::vector<PickerEntry>& entries);
