#include "core/code/load_store_shadow.h"

int g_ls_suppress_record = 0;

uint32_t ls_read_hook(uint32_t, uint32_t, uint32_t value) {
    return value;
}

void ls_write_hook(uint32_t, uint32_t, uint32_t) {}

void ls_shadow_record_unreplayable(uint32_t, uint32_t) {}

void ls_note_exception_entry(void) {}

void ls_at_leader(uint32_t, CPUState*) {}
