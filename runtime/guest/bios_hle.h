// Two ways past slow BIOS code: the kernel's event calls done natively over its own tables, and a
// start-up intro that returns at once. The dispatch loop asks the hook before it runs a target;
// with both off there is no hook. Each needs an anchor in the active BIOS image. Every kernel call
// made while the hook is installed is kept (core/code/function_records.h). Main thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// What start-up knows; every field is a flag.
typedef struct BiosHleRequest {
    uint32_t kernel_calls;      // native event calls are wanted
    uint32_t keep_intro;        // but the intro is to stay
    uint32_t fast_boot;         // the intro is to be skipped
    uint32_t has_event_anchor;  // the image has `deliver_event_ret`
    uint32_t has_shell_anchor;  // the image has `shell_entry_phys`
    uint32_t game_entry_known;  // so that the start of the game can be noticed
} BiosHleRequest;

typedef struct BiosHlePlan {
    uint8_t kernel_calls;
    uint8_t boot_skip;
    uint8_t kernel_calls_unavailable;  // wanted, but the image lacks the anchor
    uint8_t boot_skip_unavailable;
} BiosHlePlan;

// A pure decision; psx_bios_hle_configure puts it into force.
BiosHlePlan psx_bios_hle_plan(BiosHleRequest request);

// Switches both ways on or off, as far as the active image allows, and re-arms the boot skip.
void psx_bios_hle_configure(uint32_t kernel_calls, uint32_t boot_skip);

// Non-zero: the target is done and execution continues at ra.
typedef int (*PsxBiosHleHook)(CPUState* cpu, uint32_t phys);
extern PsxBiosHleHook g_psx_bios_hle_hook;

uint32_t psx_bios_hle_enabled(void);
uint32_t psx_bios_hle_boot_skip_enabled(void);

// 1 from the boot skip's start until the game runs.
uint32_t psx_bios_hle_boot_turbo_active(void);

// For the log: how kernel calls are answered.
const char* psx_bios_hle_backend_name(void);

enum { HLE_ROUTE_GUEST_CODE, HLE_ROUTE_NATIVE, HLE_ROUTE_BOOT_SKIP };

PSX_C_END
