// Addresses, offsets and register numbers for the assembly files. kernel.h and ports.h describe the
// same things for C.
#pragma once

// Registers of coprocessor 0.
#define SR $12
#define CAUSE $13
#define EPC $14
#define CAUSE_CODE 0x3C  // these bits of Cause are 0 for an interrupt

// Entries of kernel_tables.
#define PROCESS 0x108
#define THREADS 0x110
#define EVENTS 0x120
#define EVENTS_BYTES 0x124

// Offsets in an Event, and its size.
#define EVENT_CLASS 0
#define EVENT_STATUS 4
#define EVENT_SPEC 8
#define EVENT_MODE 12
#define EVENT_HANDLER 16
#define EVENT_BYTES 28

#define EVENT_ENABLED 0x2000
#define EVENT_READY 0x4000
#define EVENT_MODE_CALL 0x1000
#define EVENT_MODE_MARK 0x2000

// The registers that are saved in a Thread: where they begin, and their offsets from there.
#define REGISTERS 8
#define SAVED(number) (4 * (number))
#define SAVED_PC 0x80
#define SAVED_HI 0x84
#define SAVED_LO 0x88
#define SAVED_SR 0x8C
#define SAVED_CAUSE 0x90

// Offsets in a JumpBuffer.
#define JUMP_RA 0
#define JUMP_SP 4
#define JUMP_FP 8
#define JUMP_S(number) (12 + 4 * (number))
#define JUMP_GP 44

// Ports, with PORTS as the upper half of their addresses.
#define PORTS 0x1F80
#define SIO_DATA 0x1040
#define SIO_STAT 0x1044
#define SIO_CTRL 0x104A
#define I_STAT 0x1070
#define I_MASK 0x1074

#define IRQ_SERIAL 0x80
#define SIO_STAT_INTERRUPT 0x200
#define SIO_CTRL_ACKNOWLEDGE 0x10
