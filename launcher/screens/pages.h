// The pages that the frame shows beside dashboard and settings. Window thread.
#pragma once

#include "launcher/model.h"

void draw_assist_tools(LauncherModel& m);
void draw_credits(LauncherModel& m);
