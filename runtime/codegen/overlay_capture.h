// Code in RAM that the interpreter runs is captured, so that it can be compiled while the game goes
// on and for later runs. Captures are taken of code that the disc is about to overwrite, by
// themselves when much is interpreted, and at the end of a session; threads of their own write
// them. Emulation thread only, unless a function says otherwise.
#pragma once

#include <stdint.h>

// Both are off until start-up has a place for captures, and a compiler.
void overlay_capture_set_enabled(int enabled);
void overlay_autocapture_set_enabled(int enabled);

// Around every transfer from the disc into RAM; `address` is physical.
void overlay_capture_before_dma(uint32_t address, uint32_t size);
void overlay_capture_on_dma(uint32_t address, uint32_t size, const void* data);

int overlay_capture_count(void);            // places that the disc has brought data to
uint64_t overlay_capture_write_json(void);  // hash of what was written; 0: nothing was
void overlay_capture_wait_pending(void);

// Captures by itself, one step for each guest frame.
void overlay_autocapture_tick(void);
void overlay_autocapture_shutdown(void);

const char* overlay_autocapture_gate_name(void);  // what held the last capture back
void overlay_autocapture_get_status(int* enabled, uint32_t* triggers, uint64_t* pressure);
void overlay_autocapture_get_futility(uint32_t* backoff, uint32_t* skips);
void overlay_autocapture_get_gates(int* active, int* writer, int* write_pending,
                                   int* write_attempts, int* provider_pending,
                                   int* provider_attempts);
uint64_t overlay_autocapture_last_insns_delta(void);
uint64_t overlay_autocapture_ms_since_sample(void);
