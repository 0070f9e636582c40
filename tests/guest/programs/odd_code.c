// Calls the functions of odd_functions.S, and switches between two stacks.
#include "console.h"

#define ODD_FUNCTIONS(X) \
    X(tail_by_branch)    \
    X(tail_by_jump)      \
    X(own_tail)          \
    X(with_beginning)    \
    X(without_beginning) \
    X(into_a_loop)       \
    X(loop)              \
    X(by_table)          \
    X(over_data)         \
    X(odd_calls)         \
    X(own_variable)      \
    X(unrolled)          \
    X(into_scratchpad)   \
    X(old_node)          \
    X(replaced_on_its_way)

#define DECLARE(name) uint32_t name(uint32_t number);
ODD_FUNCTIONS(DECLARE)

typedef struct {
    uint32_t sp, ra, saved[8];
} Context;

void switch_stack(Context* save, const Context* load);

static Context here, there;
static uint32_t total;

static void other_side(void) {
    for (uint32_t round = 1;; round++) {
        total = total * 3 + round;
        switch_stack(&there, &here);
    }
}

int main(void) {
    for (uint32_t number = 0; number < 4; number++) {
#define CALL(name) print_value(#name, name(number));
        ODD_FUNCTIONS(CALL)
    }
    static uint32_t stack[256];
    there.sp = (uint32_t)(stack + 250);
    there.ra = (uint32_t)other_side;
    for (int i = 0; i < 4; i++) {
        switch_stack(&here, &there);
        print_value("total", total);
    }
    return 0;
}
