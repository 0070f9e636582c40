#include "console.h"

void print(const char* text) {
    while (*text) {
        putchar(*text++);
    }
}

void print_value(const char* name, uint32_t value) {
    print(name);
    print(" = ");
    for (int shift = 28; shift >= 0; shift -= 4) {
        putchar("0123456789ABCDEF"[value >> shift & 15]);
    }
    putchar('\n');
}

int failures;

void check(const char* name, uint32_t value, uint32_t expected) {
    if (value != expected) {
        print("FAILED: ");
        print_value(name, value);
        print_value("  expected", expected);
        failures++;
    }
}
