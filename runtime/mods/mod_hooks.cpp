#include "mods/mod_hooks.h"

uint32_t g_psx_mod_dispatch_hooks;
uint32_t g_psx_mod_function_entry_hooks;
uint32_t g_psx_mod_guest_functions;
uint32_t g_psx_mod_instruction_hooks;

void mod_runtime_on_dispatch(uint32_t) {}
int psx_mod_dispatch_guest_function(CPUState*, uint32_t) {
    return 0;
}
int psx_mod_function_entry(CPUState*, uint32_t) {
    return 0;
}
int psx_mod_try_function_replacement(CPUState*, uint32_t) {
    return 0;
}
int psx_mod_function_entry_active() {
    return 0;
}
void psx_mod_instruction(CPUState*, uint32_t, uint32_t) {}

uint32_t psx_mod_memory_address(const CPUState*, uint32_t, uint32_t, uint32_t address) {
    return address;
}

void mod_runtime_function_entry_context_save(PsxModEntryContext* context) {
    *context = {};
}
void mod_runtime_function_entry_context_restore(const PsxModEntryContext*) {}
void mod_runtime_on_vblank() {}
int psx_mod_host_output_scope() {
    return 0;
}
