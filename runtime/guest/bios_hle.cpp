#include "guest/bios_hle.h"

#include "guest/bios_backends.h"

PsxBiosHleHook g_psx_bios_hle_hook;

static struct {
    uint32_t kernel_calls;
    uint32_t boot_skip;
} s_hle;

BiosHlePlan psx_bios_hle_plan(BiosHleRequest request) {
    BiosHlePlan plan = {};
    if (request.kernel_calls) {
        plan.kernel_calls = request.has_event_anchor != 0;
        plan.kernel_calls_unavailable = !plan.kernel_calls;
    }
    const bool skip_wanted = request.fast_boot || (request.kernel_calls && !request.keep_intro);
    if (skip_wanted && request.game_entry_known) {
        plan.boot_skip = request.has_shell_anchor != 0;
        plan.boot_skip_unavailable = !plan.boot_skip;
    }
    return plan;
}

void psx_bios_hle_configure(uint32_t kernel_calls, uint32_t boot_skip) {
    s_hle.kernel_calls = kernel_calls && psx_bios_image.deliver_event_ret;
    s_hle.boot_skip = boot_skip && psx_bios_image.shell_entry_phys;
}

uint32_t psx_bios_hle_enabled(void) {
    return s_hle.kernel_calls;
}

uint32_t psx_bios_hle_boot_skip_enabled(void) {
    return s_hle.boot_skip;
}

uint32_t psx_bios_hle_boot_turbo_active(void) {
    return 0;
}

const char* psx_bios_hle_backend_name(void) {
    return s_hle.kernel_calls ? "HLE (LLE fallback)" : "LLE (recompiled BIOS)";
}

uint64_t psx_hle_ring_seq(void) {
    return 0;
}

const HleRingEntry* psx_hle_ring_entry(uint64_t) {
    return nullptr;
}
