#include "frontend/menus/text_xlate.h"

#include <cstdio>

// Translation is not built yet: it stays off.

int g_text_xlate_active = 0;

void text_xlate_init(const char*, const char*) {}
void text_xlate_set_language(const char*) {}
void text_xlate_function_entry(CPUState*, uint32_t) {}
void text_xlate_picture_upload(int, int, int, int) {}

int text_xlate_debug_json(const char*, char* text, int size) {
    return std::snprintf(text, size_t(size), "{\"active\":0}");
}
