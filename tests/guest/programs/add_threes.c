// One function for translated_code.cpp, which calls main itself and rewrites the 3 in it.
#include <stdint.h>

int main(int rounds) {
    uint32_t value = 0;
    while (rounds-- > 0) {
        value += 3;
        __asm__ volatile("" : "+r"(value));  // or the compiler would multiply
    }
    return (int)value;
}
