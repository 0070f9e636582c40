#include "codegen/overlay_shadow.h"

#include "codegen/overlay_diagnostics.h"
#include "codegen/overlay_host_calls.h"
#include "codegen/overlay_loader.h"
#include "codegen/overlay_running.h"
#include "support/c_results.h"

OverlayShadow g_overlay_shadow;

void overlay_shadow_set_address(uint32_t) {}

bool overlay_shadow_wants(const OverlayCandidate&) {
    return false;
}

int overlay_shadow_run(CPUState*, OverlayCandidate&, uint32_t) {
    return 0;
}

int overlay_shadow_skip_interior() {
    return 0;
}

int psx_overlay_shadow_diff_active() {
    return g_overlay_shadow.active;
}

void overlay_loader_set_diff_mode(int on) {
    g_overlay_switches.diff_mode = on != 0;
}

int overlay_loader_shadow_native_thread_switch_bail() {
    return 0;
}

void overlay_loader_shadow_escape_fixup(uint64_t) {
    overlay_loader_nesting_take();
}

void overlay_loader_shadow_scheduler_escape_fixup() {
    overlay_loader_nesting_take();
    overlay_show_hidden_interrupts();
}

void overlay_loader_get_shadow_summary(uint64_t* calls, uint64_t* divergences) {
    clear_results(calls, divergences);
}
int overlay_loader_dump_shadow(char*, int) {
    return 0;
}
int overlay_loader_dump_shadow_detail(char*, int) {
    return 0;
}
