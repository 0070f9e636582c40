// The CPU's own kilobyte, which answers at once where RAM takes seven cycles. At its end lie the
// few variables that drawing asks for all the time; below them a stack (call_on_fast_stack) or the
// corners of a model take turns.
#pragma once

#include <stdint.h>

typedef struct FastVariables {
    uint32_t* next_packet;
    uint32_t* last_packet;  // nothing large may begin behind it
    uint32_t* depth_table;
    // What the next patches look like.
    uint32_t* entry;  // of the depth table
    uint32_t command;
    uint32_t colours;
    const uint32_t* levels;
    int last_level;
    // The view's last row; how many of its lengths away a patch must be not to be divided; columns
    // on both sides of the screen that are seen, too.
    int bottom, detail, margin;
    // From a distance to half the height that is seen there, and to at least the margin's width.
    uint16_t rows_shift, margin_shift;
} FastVariables;

enum { FAST_VARIABLES_SIZE = 0x30 };
_Static_assert(sizeof(FastVariables) <= FAST_VARIABLES_SIZE, "fast_stack.S begins below them");

#define FAST_MEMORY 0x1F800000
#define FAST ((FastVariables*)(FAST_MEMORY + 0x400 - FAST_VARIABLES_SIZE))

// Calls a function whose variables lie in the fast memory; it may use 950 bytes.
void call_on_fast_stack(void (*function)(void));
