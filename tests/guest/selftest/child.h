// What programs/child.c leaves behind for the program that started it.
#pragma once

#include <stdint.h>

typedef struct ChildReport {
    uint32_t runs;
    uint32_t argc, argv;
    uint32_t sp;  // within main
} ChildReport;

#define CHILD_REPORT ((volatile ChildReport*)0x801A0000)
