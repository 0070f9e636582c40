// Calls that do not simply return: deep recursion, a callee that leaves by a saved state, and a
// stack that moves into the scratchpad for a while.
#include "selftest.h"

enum { DEPTH = 2000 };

static SavedState way_out;

__attribute__((noinline, noclone)) static uint32_t sum_down(uint32_t number) {
    const uint32_t rest = number ? sum_down(number - 1) : 0;
    return rest + number;
}

__attribute__((noinline, noclone)) static void leave_from_below(volatile int* level) {
    if (++*level < 10) {
        leave_from_below(level);
        *level = -1;  // never comes back here
    } else {
        restore_state(&way_out, 3);
    }
}

static bool leave_by_saved_state(void) {
    volatile int level = 0;
    const int result = save_state(&way_out);
    if (result == 0) {
        leave_from_below(&level);
    }
    EXPECT_EQUAL(result, 3);
    EXPECT_EQUAL(level, 10);
    return true;
}

// Calls `code` with its stack in the scratchpad.
uint32_t call_on_scratchpad(uint32_t (*code)(uint32_t), uint32_t argument);

bool test_calls(void) {
    EXPECT_EQUAL(sum_down(DEPTH), DEPTH * (DEPTH + 1) / 2);
    EXPECT_EQUAL(call_on_scratchpad(sum_down, 20), 210);
    return leave_by_saved_state();
}
