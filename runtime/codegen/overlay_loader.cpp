#include "codegen/overlay_loader.h"

#include "codegen/overlay_match.h"

int g_call_unit_depth;
void (*g_overlay_flush_pending_cycles)(uint32_t address, uint32_t value);

// No library is loaded: every address goes to the code in the program or to the interpreter.
// clang-format off

int overlay_loader_dispatch(CPUState*, uint32_t) { return 0; }
int overlay_loader_call_native(CPUState*, uint32_t) { return 0; }
int overlay_loader_is_candidate(uint32_t) { return 0; }
CPUState* psx_native_bad_entry(CPUState* cpu, uint32_t, uint32_t) { return cpu; }
void overlay_loader_active_write_check(uint32_t, uint32_t) {}
void overlay_loader_note_code_write() {}
void overlay_loader_resync_validation_after_restore() { overlay_match_forget_all(); }
uint32_t overlay_loader_last_crc() { return 0; }
void overlay_loader_shadow_escape_fixup(uint64_t) {}
void overlay_loader_shadow_scheduler_escape_fixup() {}
int overlay_loader_shadow_native_thread_switch_bail() { return 0; }
int psx_overlay_shadow_diff_active() { return 0; }
void overlay_loader_set_load_freeze(int) {}
int overlay_loader_load_frozen() { return 0; }
void overlay_loader_clear_lazy_miss() {}
void overlay_loader_rescan() {}
int overlay_loader_registered_count() { return 0; }
void overlay_loader_native_nesting(int* depth, uint32_t* running) { *depth = 0; *running = 0; }
void overlay_loader_set_native_nesting(int, uint32_t) {}
