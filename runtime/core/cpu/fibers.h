// Cooperative host fibers: functions with a stack of their own, of which one runs at a time. The
// scheduler can run each guest thread on one. Emulation thread only.
#pragma once

#include <stddef.h>

typedef struct PsxFiber PsxFiber;

// Makes the calling thread the first fiber, once.
PsxFiber* psx_fiber_convert_thread(void);
PsxFiber* psx_fiber_current(void);  // null before the conversion

// `entry` must not return. Null without memory. The stack has at least 128 KiB.
PsxFiber* psx_fiber_create(size_t stack_bytes, void (*entry)(void*), void* argument);
void psx_fiber_switch(PsxFiber* target);
void psx_fiber_destroy(PsxFiber* fiber);  // not the current one

// A long jump has left the current fiber for a frame on this one's stack.
void psx_fiber_landed_on(PsxFiber* fiber);
