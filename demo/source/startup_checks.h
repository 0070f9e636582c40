// Tries what games of this console do to it, and tells each result as a number on the kernel's
// console. The numbers never change: two runs can be compared by them.
#pragma once

void run_checks(void);
