// Assertions at the doors: what only this program's own code can get wrong (an index, the order of
// calls, the thread) is checked where it enters a module. They are on in debug and sanitizer
// builds, elsewhere with PSX_ASSERT=1, as tests run; off, each costs one flag test. What comes from
// outside is checked by other means and in every build.
#pragma once

extern bool g_assertions_on;

// Reports the place and aborts.
[[noreturn]] void assertion_failed(const char* condition, const char* file, int line);

// The first thread that says so is the emulation thread.
void this_is_the_emulation_thread();
bool on_emulation_thread();  // also true while no thread has said so

#define ASSERT_DOOR(condition)                                \
    do {                                                      \
        if (g_assertions_on && !(condition)) [[unlikely]] {   \
            assertion_failed(#condition, __FILE__, __LINE__); \
        }                                                     \
    } while (false)
