// Runs what random_code.py wrote and prints a digest of everything that it computed.
#include "console.h"

typedef void RandomFunction(uint32_t* memory);
extern RandomFunction* const random_functions[];

int main(void) {
    static uint32_t memory[64];
    for (uint32_t i = 0; i < 64; i++) {
        memory[i] = i * 0x9E3779B9u;
    }
    uint32_t digest = 0;
    for (uint32_t i = 0; random_functions[i]; i++) {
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
