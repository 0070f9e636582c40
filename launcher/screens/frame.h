// One whole frame of the launcher: header, page, footer with the Play button, dialogs. Window
// thread, between ImGui::NewFrame and ImGui::Render.
#pragma once

#include "launcher/model.h"

void draw_ui(LauncherModel& m);
