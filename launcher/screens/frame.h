// One whole frame of the launcher: header, page, footer with the Play button, dialogs. Window
// thread, between ImGui::NewFrame and ImGui::Render.
#pragma once

#include "launcher/model.h"

// `closing`: the window was closed while a job ran, and waits for its end.
void draw_ui(LauncherModel& m, bool closing = false);
void draw_backdrop();  // behind everything

// ---- Pages ----
//
// The pages that the frame shows beside dashboard and settings. Window thread.

void draw_assist_tools(LauncherModel& m);
void draw_credits(LauncherModel& m);
