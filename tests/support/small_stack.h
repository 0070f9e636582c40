// Runs a test's work as a guest thread with a host stack of its own would, on the smallest stack
// that there is.
#pragma once

#include <functional>

#include "core/cpu/guest_threads.h"

inline void on_small_stack(std::function<void()> work) {
    static PsxFiber* caller;
    caller = psx_fiber_convert_thread();
    PsxFiber* const small = psx_fiber_create(
        0,
        [](void* what) {
            (*static_cast<std::function<void()>*>(what))();
            psx_fiber_switch(caller);
        },
        &work);
    psx_fiber_switch(small);
    psx_fiber_destroy(small);
}
