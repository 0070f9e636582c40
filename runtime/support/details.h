// Where lines go that only developers read: standard error, or the log file that ./play keeps
// beside the settings. What players need to know stands in standard error itself. Any thread.
#pragma once

#include <cstdio>

FILE* details_file();

// Before anything is said.
void details_print_to(FILE* file);
