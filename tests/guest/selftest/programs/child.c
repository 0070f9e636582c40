// A program that another one starts. It tells by its place in RAM what it was given.
#include "../child.h"

int main(int argc, char** argv) {
    uint32_t sp;
    __asm__("move %0, $29" : "=r"(sp));
    *CHILD_REPORT = (ChildReport){CHILD_REPORT->runs + 1, argc, (uint32_t)argv, sp};
    return 0;
}
