// Two threads that pass a counter to each other.
#include "selftest.h"

enum { TURNS = 100 };

static volatile uint32_t counter;
static uint32_t stack[1024];
static uint32_t partner;

static void count_in_thread(void) {
    uint32_t own = 0;
    for (;;) {
        own++;
        counter += own;
        change_thread(BOOT_THREAD);
    }
}

bool test_threads(void) {
    partner = open_thread(count_in_thread, stack + 1000, 0);
    EXPECT_EQUAL(partner >> 16, 0xFF00);
    uint32_t expected = 0;
    for (uint32_t turn = 1; turn <= TURNS; turn++) {
        EXPECT_EQUAL(change_thread(partner), 1);
        expected += turn;
        EXPECT_EQUAL(counter, expected);
    }
    close_thread(partner);
    EXPECT_EQUAL(open_thread(count_in_thread, stack + 1000, 0), partner);
    close_thread(partner);
    return true;
}
