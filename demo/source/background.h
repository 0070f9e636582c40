// Work that may take long, such as writing to a memory card, done in the time that frames leave
// over: a second thread runs until the next picture, when the interrupt handler gives the processor
// back.
#pragma once

#include <stdint.h>

void run_in_background(void (*job)(void));  // waits for an earlier job
int background_runs(void);
void lend_time(void);  // lets the job go on until the next picture

// For the interrupt handler: what it returns to is the game itself, not the job.
void take_time_back(void);
