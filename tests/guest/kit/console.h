// What guest test programs stand on: the console's kernel, its ports, and printing. The same source
// also compiles for the host (console_host.c), without the ports, so that both can be compared.
#pragma once

#include <stdint.h>

// --- Kernel ---

void exit(int status) __attribute__((noreturn));  // ends the runner with this status
int putchar(int character);

// --- Text, line by line on the runner's standard error ---

void print(const char* text);
void print_value(const char* name, uint32_t value);  // "name = 0000002A" and a line break

#ifdef __mips__

uint32_t enter_critical_section(void);  // interrupts off; whether they were on
void leave_critical_section(void);      // interrupts on

// Gets the Cause register and the address that the exception belongs to, and returns where to go
// on. For an interrupt that is `epc`. Runs with interrupts off.
typedef uint32_t ExceptionHandler(uint32_t cause, uint32_t epc);
void set_exception_handler(ExceptionHandler* handler);

#define CAUSE_CODE(cause) ((cause) >> 2 & 31)  // 0 for an interrupt

// --- Ports ---

#define PORT8(address) (*(volatile uint8_t*)(address))
#define PORT16(address) (*(volatile uint16_t*)(address))
#define PORT32(address) (*(volatile uint32_t*)(address))

#define I_STAT PORT32(0x1F801070)
#define I_MASK PORT32(0x1F801074)
#define DMA_ADDRESS(channel) PORT32(0x1F801080 + (channel)*16)
#define DMA_BLOCKS(channel) PORT32(0x1F801084 + (channel)*16)
#define DMA_CONTROL(channel) PORT32(0x1F801088 + (channel)*16)
#define DMA_ENABLE PORT32(0x1F8010F0)
#define DMA_INTERRUPTS PORT32(0x1F8010F4)
#define TIMER_COUNT(n) PORT32(0x1F801100 + (n)*16)
#define TIMER_MODE(n) PORT32(0x1F801104 + (n)*16)
#define TIMER_TARGET(n) PORT32(0x1F801108 + (n)*16)
#define GP0 PORT32(0x1F801810)
#define GP1 PORT32(0x1F801814)
#define GPU_READ PORT32(0x1F801810)
#define GPU_STATUS PORT32(0x1F801814)

#endif
