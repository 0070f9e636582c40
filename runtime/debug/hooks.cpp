#include "debug/hooks.h"

// No recorder is built yet: every flag stays off and nothing is kept.

CPUState* debug_cpu_ptr = nullptr;
uint32_t g_psx_last_fn_entry = 0;
int g_debug_server_running = 0;
int g_device_trace_armed = 0;

void psx_crash_trace_dump(const char*) {}
const char* psx_crash_trace_set_exit_origin(const char* origin) {
    return origin;
}
void psx_crash_trace_install_handlers() {}
void freeze_heartbeat_start(const char*) {}
void freeze_heartbeat_set_paused(int) {}

void debug_server_set_cpu(CPUState* cpu) {
    debug_cpu_ptr = cpu;
}
void debug_server_serve_request() {}
void debug_server_shutdown() {}
void debug_server_trace_ram_read_watch(uint32_t, uint32_t) {}

void psx_unknown_dispatch_record(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) {}
void event_ring_record_aux(int, int, uint32_t) {}

void parity_trace_config(uint32_t, uint32_t, int32_t, int32_t, const uint32_t*, int) {}
void parity_trace_arm(int) {}
void parity_trace_record(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, ParityWordReader,
                         void*) {}
void parity_trace_store_seen(uint32_t, uint32_t, uint32_t) {}

void device_trace_arm(int) {}
void device_trace_request_seen(uint32_t, uint32_t) {}

void card_read_summary_record(uint8_t, uint8_t, uint16_t, uint8_t, uint8_t, const uint8_t*) {}
void card_data_writes_arm(uint8_t, uint16_t, uint8_t, uint8_t) {}
int card_data_store_seen(uint32_t, uint32_t, uint32_t) {
    return 0;
}

void gpu_timeline_note(int, uint32_t, uint32_t) {}

uint64_t host_span_begin() {
    return 0;
}
void host_span_end(int, uint64_t, int32_t) {}
void host_frame_stamp(uint32_t, uint32_t, uint32_t) {}

void latency_ring_frame_begin() {}
void latency_ring_mark(int) {}
void latency_ring_restamp_input() {}
void latency_ring_set_backend(const char*) {}
void latency_ring_set_present_mode(int32_t) {}
