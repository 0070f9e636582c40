// Runs what random_code.py wrote and prints a digest of everything that it computed.
#include "console.h"

typedef void RandomFunction(uint32_t* memory);
extern RandomFunction* const random_functions[];

int main(void) {
    static uint32_t in_ram[64];
    uint32_t* const in_scratchpad = (uint32_t*)0x1F800000;
    for (uint32_t i = 0; i < 64; i++) {
        in_ram[i] = in_scratchpad[i] = i * 0x9E3779B9u;
    }
    uint32_t digest = 0;
    for (uint32_t i = 0; random_functions[i]; i++) {
        uint32_t* const memory = i % 2 ? in_scratchpad : in_ram;
        random_functions[i](memory);
        for (uint32_t k = 0; k < 64; k++) {
            digest = (digest << 5 | digest >> 27) ^ memory[k];
        }
        if (i % 5 == 4) {
            print_value("functions so far", i + 1);
            print_value("digest", digest);
        }
    }
    return 0;
}
