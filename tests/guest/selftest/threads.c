// Two threads that pass a counter to each other, and a handler that takes the processor away.
#include "selftest.h"

enum { TURNS = 100 };

static volatile uint32_t counter;
static uint32_t stack[1024];
static uint32_t partner;
static volatile int changes;

static void count_in_thread(void) {
    uint32_t own = 0;
    for (;;) {
        own++;
        counter += own;
        change_thread(BOOT_THREAD);
    }
}

// Where both threads wait, each with a count of its own.
static void count_until(int last_change, volatile uint32_t* count) {
    while (changes < last_change) {
        ++*count;
    }
}

static void count_for_ever(void) {
    count_until(0x7FFFFFFF, &counter);
}

static void change_at_vblank(void) {
    change_thread(changes++ % 2 ? BOOT_THREAD : partner);
}

// Neither thread gives the processor away; the handler takes it from one and then from the other.
static bool change_from_handler(void) {
    partner = open_thread(count_for_ever, stack + 1000, 0);
    const uint32_t event = open_event(CLASS_TIMER(3), SPEC_COUNTED, EVENT_CALLS, change_at_vblank);
    I_MASK |= IRQ_VBLANK;
    enable_event(event);
    for (int turn = 1; turn <= 3; turn++) {
        volatile uint32_t own_count = 0;
        counter = 0;
        count_until(2 * turn, &own_count);
        EXPECT(own_count);
        EXPECT(counter);
    }
    close_event(event);
    close_thread(partner);
    return true;
}

static bool take_turns(void) {
    partner = open_thread(count_in_thread, stack + 1000, 0);
    EXPECT_EQUAL(partner >> 16, 0xFF00);
    uint32_t expected = counter = 0;
    for (uint32_t turn = 1; turn <= TURNS; turn++) {
        EXPECT_EQUAL(change_thread(partner), 1);
        expected += turn;
        EXPECT_EQUAL(counter, expected);
    }
    close_thread(partner);
    return true;
}

bool test_threads(void) {
    // The second time a new thread has the old one's place.
    return take_turns() && take_turns() && change_from_handler() && take_turns();
}
