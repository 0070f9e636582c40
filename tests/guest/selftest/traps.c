// System calls that the kernel does not know, many in a row: each is an exception that must leave
// nothing behind.
#include "selftest.h"

static uint32_t system_call(uint32_t number) {
    register uint32_t a0 __asm__("$4") = number;
    uint32_t canary = number * 3;
    __asm__ volatile("syscall" : "+r"(a0), "+r"(canary) : : "$2", "memory");
    return canary;
}

bool test_traps(void) {
    const uint32_t event = open_event(CLASS_EXCEPTION, SPEC_SYSCALL, EVENT_MARKS, 0);
    enable_event(event);
    for (uint32_t i = 0; i < 2000; i++) {
        EXPECT_EQUAL(system_call(4 + i), (4 + i) * 3);
    }
    EXPECT(test_event(event));
    system_call(0);  // does nothing at all
    EXPECT(!test_event(event));
    close_event(event);

    EXPECT_EQUAL(enter_critical_section(), 1);
    EXPECT_EQUAL(enter_critical_section(), 0);
    leave_critical_section();
    EXPECT_EQUAL(enter_critical_section(), 1);
    leave_critical_section();
    return true;
}
