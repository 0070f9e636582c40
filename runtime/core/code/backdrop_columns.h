// Finds where a game works out which columns of a scrolling backdrop it draws: it divides the
// camera's place by the width of a column, and takes the first and the last column from there. No
// state; emulation thread only.
#pragma once

#include <cstdint>

struct BackdropBound {
    int32_t distance = 0;  // between both bounds; 0: the instruction yields neither
    bool is_last = false;
};

// For the instruction at this guest address.
BackdropBound find_backdrop_bound(uint32_t pc);
