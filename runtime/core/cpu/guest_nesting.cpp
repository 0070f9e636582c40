#include "core/cpu/guest_nesting.h"

#include "core/code/precise_slices.h"
#include "core/code/ram_dispatch.h"
#include "core/time/idle_skip.h"
#include "guest/dispatch_state.h"

GuestNesting guest_nesting_take() {
    const GuestNesting nesting = {.dispatch_depth = g_psx_dispatch_depth,
                                  .call_bail = g_psx_call_bail,
                                  .native_overlay_units = g_call_unit_depth,
                                  .native_overlays = overlay_loader_nesting_take(),
                                  .idle_note_suppress = g_idle_note_suppress,
                                  .interpreter_active = g_dirty_interp_active,
                                  .exec_phase = g_exec_phase,
                                  .mixed_depth = g_mixed_depth,
                                  .precise_mode = g_precise_mode,
                                  .pump_site = g_cosim_dirty_pump_site,
                                  .safe_resume_pc = g_dirty_safe_resume_pc,
                                  .overrides = g_func_override_nesting};
    guest_nesting_put({});
    return nesting;
}

void guest_nesting_put(const GuestNesting& nesting) {
    g_psx_dispatch_depth = nesting.dispatch_depth;
    g_psx_call_bail = nesting.call_bail;
    g_call_unit_depth = nesting.native_overlay_units;
    overlay_loader_nesting_put(&nesting.native_overlays);
    g_idle_note_suppress = nesting.idle_note_suppress;
    g_dirty_interp_active = nesting.interpreter_active;
    g_exec_phase = nesting.exec_phase;
    g_mixed_depth = nesting.mixed_depth;
    g_precise_mode = nesting.precise_mode;
    g_cosim_dirty_pump_site = nesting.pump_site;
    g_dirty_safe_resume_pc = nesting.safe_resume_pc;
    g_func_override_nesting = nesting.overrides;
}
