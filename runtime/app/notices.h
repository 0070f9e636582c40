// One notice for the player: a line on standard error, and a message box where there is a screen.
// Main thread.
#pragma once

#include <string>

enum class Notice { INFORMATION, WARNING };

void show_notice(Notice kind, const std::string& title, const std::string& text);

// Says that something must be named on the command line, as this program has no file picker.
// `what` is the subject, `option` the one that takes the path.
void print_missing_file_help(const std::string& what, const char* option);
