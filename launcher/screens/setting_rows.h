// Rows of the settings page: a label on the left, its control at the right edge. All controls of a
// kind are as wide as their widest value, so that nothing jumps. Window thread.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/model.h"

constexpr float SETTING_HEIGHT = 30, SMALLEST_SETTING = 150;

// The label, with what there is to say about it as its tooltip. The cursor is then where a control
// of this width ends at the right edge.
void row_label_right(const char* label, float control_width);

// How wide a control with these values is beside that label.
float setting_width(const char* label, const std::vector<std::string>& values, bool list);

void row_cycle(LauncherModel& m, const char* label, LauncherCycle cycle, LauncherLabel shown,
               const char* help = "", bool enabled = true);
void row_checkbox(LauncherModel& m, const char* label, bool on, LauncherCycle toggle,
                  const char* help = "");

struct SettingsChoice {
    int value;
    std::string label;  // empty: not shown
};
// Returns the chosen value, or the current one. The tooltip shows `help`.
int settings_combo_row(const char* label, const std::vector<SettingsChoice>& choices, int current,
                       const char* help = "");
