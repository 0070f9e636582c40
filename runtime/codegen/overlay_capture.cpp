#include "codegen/overlay_capture.h"

#include "support/c_results.h"

// Nothing is captured.
// clang-format off

void overlay_capture_before_dma(uint32_t, uint32_t) {}
void overlay_capture_on_dma(uint32_t, uint32_t, const void*) {}
int overlay_capture_count() { return 0; }
uint32_t overlay_capture_write_json() { return 0; }
void overlay_capture_wait_pending() {}
void overlay_autocapture_tick() {}
void overlay_autocapture_shutdown() {}
const char* overlay_autocapture_gate_name() { return "disabled"; }
void overlay_autocapture_get_status(int* enabled, uint32_t* triggers, uint64_t* pressure) { clear_results(enabled, triggers, pressure); }
void overlay_autocapture_get_futility(uint32_t* backoff, uint32_t* skips) { clear_results(backoff, skips); }
void overlay_autocapture_get_gates(int* a, int* b, int* c, int* d, int* e, int* f) { clear_results(a, b, c, d, e, f); }
uint64_t overlay_autocapture_last_insns_delta() { return 0; }
uint64_t overlay_autocapture_ms_since_sample() { return 0; }
