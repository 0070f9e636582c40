// Replaces the game's own text while it runs, from translation files. Off unless there are files
// for the chosen language. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

extern int g_text_xlate_active;

// Reads the files in `folder`/translations. PSX_LANG goes before `language`.
void text_xlate_init(const char* folder, const char* language);
void text_xlate_set_language(const char* language);

void text_xlate_function_entry(CPUState* cpu, uint32_t pc);
void text_xlate_picture_upload(int x, int y, int width, int height);

// What the debug server asks for ("stats", ...), as a JSON value; returns its length.
int text_xlate_debug_json(const char* what, char* text, int size);

// Every dispatched guest address.
static inline void text_xlate_on_dispatch(CPUState* cpu, uint32_t pc) {
    if (g_text_xlate_active) {
        text_xlate_function_entry(cpu, pc);
    }
}

// Every rectangle of VRAM that the guest has finished uploading.
static inline void text_xlate_vram_upload(int x, int y, int width, int height) {
    if (g_text_xlate_active) {
        text_xlate_picture_upload(x, y, width, height);
    }
}

PSX_C_END
