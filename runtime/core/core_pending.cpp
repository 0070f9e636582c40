// Answers of the core modules that are being written.
#include "core/idle_skip.h"
#include "core/vsync_fast_path.h"

int g_idle_skip_enabled = -1;
int g_idle_skip_ext = -1;
int g_idle_note_suppress;
int psx_idle_skip_is_enabled() {
    return 0;
}
void psx_idle_note_check(CPUState*, uint32_t) {}
void psx_idle_skip_set_store_counter_sites(const uint32_t*, int) {}
void psx_idle_skip_set_audited_only(int) {}
void psx_idle_skip_set_host_writer(void (*)(uint32_t, uint32_t)) {}
void psx_idle_skip_set_store_tracker(int32_t*, const uint32_t*, const uint32_t*) {}
void psx_idle_skip_reset() {}
uint64_t g_idle_skip_count, g_idle_skip_cycles;
uint32_t g_idle_skip_last_pc, g_idle_skip_last_quantum;

uint32_t g_vsync_query_function;
int psx_vsync_query_hle_run(CPUState*) {
    return 0;
}
void psx_vsync_query_hle_configure(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) {}
void psx_vsync_query_hle_set_enabled(int) {}
void psx_vsync_query_hle_set_horizon_enabled(int) {}
void psx_vsync_query_hle_set_extra_horizon_enabled(int) {}
void psx_vsync_query_hle_set_horizon_any(int) {}
void psx_vsync_query_hle_add_event_horizon_site(uint32_t) {}
void psx_vsync_query_hle_add_extra_event_horizon_site(uint32_t) {}
int psx_vsync_query_hle_stats_json(char*, int) {
    return 0;
}
void psx_vsync_query_hle_horizon_totals(uint64_t*, uint64_t*) {}
