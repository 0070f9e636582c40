// The launcher's dialogs. These functions are called in every frame, and draw the dialogs that are
// open at the time. Main thread.
#pragma once

#include "launcher/model.h"

void draw_confirm_dialogs(LauncherModel& m);  // and the built-in file browser

void draw_setup_wizard_modal(LauncherModel& m);  // the first-run setup

// Shows the progress of a background job. `closing` is true if the player has closed the window,
// which stays open until the job has ended.
void draw_setup_progress_modal(const LauncherModel& m, bool closing);
