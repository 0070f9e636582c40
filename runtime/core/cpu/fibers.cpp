#include "core/cpu/fibers.h"

#include <sys/mman.h>
#include <ucontext.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>

struct PsxFiber {
    ucontext_t context;
    void* stack;  // with its guard; null for the thread's own
    size_t stack_bytes;
    void (*entry)(void*);
    void* argument;
};

namespace {

constexpr size_t MIN_STACK_BYTES = 131072;
constexpr size_t GUARD_BYTES = 65536;  // whole pages everywhere, and more than any function takes

PsxFiber* s_current;

// The memory below a stack cannot be touched: who overflows it crashes there and then, with a
// report, instead of writing over what belongs to others. Null without memory.
void* allocate_stack(size_t bytes) {
    void* stack = mmap(nullptr, bytes, PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    if (stack == MAP_FAILED) {
        return nullptr;
    }
    mprotect(stack, GUARD_BYTES, PROT_NONE);
    return stack;
}

void free_stack(void* stack, size_t bytes) {
    if (stack) {
        munmap(stack, bytes);
    }
}

// makecontext passes only ints, so the fiber comes in two halves.
void trampoline(unsigned high, unsigned low) {
    auto* fiber = reinterpret_cast<PsxFiber*>(uintptr_t(uint64_t(high) << 32 | low));
    fiber->entry(fiber->argument);
    abort();
}

// What makecontext starts from. On its own, because getcontext returns twice as far as the compiler
// knows.
bool capture_context(ucontext_t* context) {
    return getcontext(context) == 0;
}

}  // namespace

PsxFiber* psx_fiber_convert_thread() {
    if (!s_current) {
        s_current = static_cast<PsxFiber*>(calloc(1, sizeof(PsxFiber)));
    }
    return s_current;
}

PsxFiber* psx_fiber_current() {
    return s_current;
}

PsxFiber* psx_fiber_create(size_t stack_bytes, void (*entry)(void*), void* argument) {
    stack_bytes = std::max(stack_bytes, MIN_STACK_BYTES) + GUARD_BYTES;
    auto* fiber = static_cast<PsxFiber*>(calloc(1, sizeof(PsxFiber)));
    void* stack = allocate_stack(stack_bytes);
    if (!fiber || !stack || !capture_context(&fiber->context)) {
        free_stack(stack, stack_bytes);
        free(fiber);
        return nullptr;
    }
    fiber->stack = stack;
    fiber->stack_bytes = stack_bytes;
    fiber->entry = entry;
    fiber->argument = argument;
    fiber->context.uc_stack.ss_sp = stack;
    fiber->context.uc_stack.ss_size = stack_bytes;
    fiber->context.uc_link = nullptr;
    const uint64_t address = reinterpret_cast<uintptr_t>(fiber);
    makecontext(&fiber->context, reinterpret_cast<void (*)()>(trampoline), 2,
                unsigned(address >> 32), unsigned(address));
    return fiber;
}

void psx_fiber_switch(PsxFiber* target) {
    PsxFiber* const from = s_current;
    if (target && target != from) {
        s_current = target;
        swapcontext(&from->context, &target->context);
    }
}

void psx_fiber_destroy(PsxFiber* fiber) {
    free_stack(fiber->stack, fiber->stack_bytes);
    free(fiber);
}

void psx_fiber_landed_on(PsxFiber* fiber) {
    s_current = fiber;
}
