// What guest test programs stand on: the console's kernel, its ports, and printing. The same source
// also compiles for the host, without the ports, so that both can be compared.
#pragma once

#include <stdint.h>

// --- Kernel ---

void exit(int status) __attribute__((noreturn));  // ends the runner with this status
int putchar(int character);

// --- Text, line by line on the runner's standard error ---

void print(const char* text);
void print_value(const char* name, uint32_t value);  // "name = 0000002A" and a line break

// Tells about a value that is not the expected one. `main` returns how many there were.
void check(const char* name, uint32_t value, uint32_t expected);
extern int failures;

#ifdef __mips__

uint32_t enter_critical_section(void);  // interrupts off; whether they were on
void leave_critical_section(void);      // interrupts on

// Gets the Cause register and the address that the exception belongs to, and returns where to go
// on. For an interrupt that is `epc`. Runs with interrupts off.
typedef uint32_t ExceptionHandler(uint32_t cause, uint32_t epc);
void set_exception_handler(ExceptionHandler* handler);

#define CAUSE_CODE(cause) ((cause) >> 2 & 31)  // 0 for an interrupt

#include "ports.h"

#endif
