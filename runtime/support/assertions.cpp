#include "support/assertions.h"

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "support/environment.h"

#if !defined(NDEBUG) || defined(__SANITIZE_ADDRESS__)
bool g_assertions_on = true;
#else
bool g_assertions_on = environment_switch("PSX_ASSERT").value_or(false);
#endif

static std::thread::id s_emulation_thread;

void assertion_failed(const char* condition, const char* file, int line) {
    std::fprintf(stderr, "FATAL: %s does not hold at %s:%d\n", condition, file, line);
    std::abort();
}

void this_is_the_emulation_thread() {
    if (s_emulation_thread == std::thread::id()) {
        s_emulation_thread = std::this_thread::get_id();
    }
}

bool on_emulation_thread() {
    return s_emulation_thread == std::thread::id() ||
           s_emulation_thread == std::this_thread::get_id();
}
