#include "debug/frame_trace.h"

// The trace is not built yet: it stays off, and no record ever opens.

void psx_frame_trace_configure_from_env() {}
void psx_frame_trace_set_clock(uint64_t (*)()) {}
void psx_frame_trace_reset() {}
int psx_frame_trace_enabled() {
    return 0;
}

int psx_frame_trace_open() {
    return 0;
}
void psx_frame_trace_add(int, uint32_t) {}
void psx_frame_trace_attempt(uint64_t, uint32_t, uint32_t) {}
void psx_frame_trace_result(int, uint64_t, int, const char*) {}
void psx_frame_trace_draw(int, uint32_t, uint32_t) {}
void psx_frame_trace_eye_cycles(int, uint32_t) {}
void psx_frame_trace_gpu(uint64_t, uint32_t) {}
void psx_frame_trace_flag(uint32_t) {}
void psx_frame_trace_note(const char*) {}
void psx_frame_trace_commit() {}
