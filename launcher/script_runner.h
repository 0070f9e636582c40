// Drives the launcher by a script from the environment, for automatic checks: XJV_SCRIPT holds
// commands separated by semicolons. Clicks and keys go through SDL's queue like real ones.
//
//   view:NAME player:N          another page, another player to configure
//   click:X,Y key:NAME text:T   in window units; SDL's names of keys
//   press:LABEL                 the button, once it is there and can be pressed
//   capbtn:N cappad:N caphk:N   begin to capture a binding
//   padbutton:N padaxis:N,VALUE of a gamepad that does not exist
//   size:WxH wait:FRAMES shot:FILE quit
//   idle                        waits until no job works any more
//
// Main thread.
#pragma once

#include <imgui.h>

#include <filesystem>
#include <string_view>

#include "launcher/model.h"
#include "launcher/window.h"

void launcher_debug_init();  // reads the script
bool launcher_debug_active();

// While a frame is drawn: a button that can be pressed, and whether it was.
void launcher_debug_note_button(std::string_view label, ImVec2 middle, bool pressed);

// After each frame, before it is presented. At the script's end the model is told to quit.
void launcher_debug_step(LauncherPlatformWindow& window, LauncherModel& m);

// The same while no page is shown: commands for pages wait. True at the script's end.
bool launcher_debug_step_pending(LauncherPlatformWindow& window);

// What was drawn since the last presentation, as a PNG file.
bool launcher_capture_png(const std::filesystem::path& path, int width, int height);
