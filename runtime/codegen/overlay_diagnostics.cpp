#include "codegen/overlay_diagnostics.h"

#include <cstdio>

#include "support/c_results.h"

namespace {

int write_json(char* text, int size, const char* json) {
    return std::snprintf(text, size_t(size), "%s", json);
}

}  // namespace

void overlay_regs_snap(PsxRegisterSnapshot* snapshot, const CPUState* cpu) {
    for (int i = 0; i < 32; ++i) {
        snapshot->gpr[i] = cpu->gpr[i];
    }
    snapshot->hi = cpu->hi;
    snapshot->lo = cpu->lo;
}

// No library is loaded, so there is nothing to report.
// clang-format off

int overlay_fp_enabled() { return 0; }
void overlay_fp_log(uint32_t, const PsxRegisterSnapshot*, const CPUState*, int) {}
int overlay_loader_write_fp_file(const char*) { return -1; }
void overlay_loader_get_counters(PsxOverlayCounters* counters) { *counters = {}; }
void overlay_loader_get_status(PsxOverlayStatus* status) { *status = {}; }
int overlay_loader_call_unit_depth() { return 0; }
const char* overlay_loader_last_msg() { return ""; }
uint64_t overlay_loader_gen_fastpath() { return 0; }
uint32_t overlay_loader_range_link_count() { return 0; }
int overlay_loader_range_index_overflow() { return 0; }
uint32_t overlay_loader_lazy_manifest_count() { return 0; }
int overlay_loader_lazy_manifest_overflow() { return 0; }
uint32_t overlay_loader_candidate_overflow() { return 0; }
uint32_t overlay_loader_pair_aliases() { return 0; }
uint64_t overlay_loader_segment_alias_interp() { return 0; }
uint64_t overlay_loader_segment_native() { return 0; }
void overlay_loader_get_ci_skip_diag(uint64_t* a, uint64_t* b, uint64_t* c, uint64_t* d, uint64_t* e, uint64_t* f) { clear_results(a, b, c, d, e, f); }
void overlay_loader_get_load_timing(uint64_t* loads, uint64_t* microseconds) { clear_results(loads, microseconds); }
int overlay_loader_take_hot_native(uint32_t* address, uint64_t* calls) { clear_results(address, calls); return 0; }
void overlay_loader_get_shadow_summary(uint64_t* calls, uint64_t* divergences) { clear_results(calls, divergences); }
void overlay_loader_get_reload_debug(uint32_t* a, uint32_t* b, uint32_t* c, uint32_t* d, uint32_t* e, uint32_t* f, uint32_t* g) { clear_results(a, b, c, d, e, f, g); }
int overlay_loader_dump_candidates(char* text, int size) { return write_json(text, size, "[]"); }
int overlay_loader_dump_candidates_at(uint32_t, char* text, int size) { return write_json(text, size, "[]"); }
int overlay_loader_dump_lazy_at(uint32_t, char* text, int size) { return write_json(text, size, "[]"); }
int overlay_loader_dump_native_ring(char* text, int size) { return write_json(text, size, "{}"); }
int overlay_loader_dump_shadow(char* text, int size) { return write_json(text, size, "{}"); }
int overlay_loader_dump_shadow_detail(char* text, int size) { return write_json(text, size, "{}"); }
void overlay_loader_cps_probe_set(uint32_t) {}
void overlay_loader_cps_probe_get(PsxOverlayProbe* probe) { *probe = {}; }
void overlay_loader_set_native_exec(int) {}
void overlay_loader_set_diff_mode(int) {}
void overlay_loader_set_irq_suppress(int, int) {}
void overlay_loader_get_irq_suppress(int* on, int* mode, uint64_t* suppressed) { clear_results(on, mode, suppressed); }
int overlay_loader_native_block_add(uint32_t) { return 0; }
void overlay_loader_native_block_clear() {}
uint64_t overlay_loader_native_block_hits() { return 0; }
int overlay_loader_native_block_list(uint32_t*, int) { return 0; }
