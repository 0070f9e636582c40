// Where lines go that only developers read: standard error, or the log file that ./play keeps
// beside the settings. What players need to know stands in standard error itself. Any thread.
#pragma once

#include <cstdio>

inline FILE* g_details_file = nullptr;  // null: standard error; set before anything is said

inline FILE* details_file() {
    return g_details_file ? g_details_file : stderr;
}
