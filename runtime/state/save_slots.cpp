#include "state/save_slots.h"

// There are no slots yet: every request is refused.

int g_psx_savestate_pending = 0;

void savestate_configure(const char*, uint32_t, uint32_t, const char*, uint32_t) {}
void savestate_set_disc_scope(int) {}
bool savestate_set_content_scope(const char*) {
    return true;
}
void savestate_set_title_blocked(bool) {}
bool savestate_title_blocked() {
    return false;
}

bool savestate_request_save(int) {
    return false;
}
bool savestate_request_load(int) {
    return false;
}
void savestate_get_status(SavestateStatus* status) {
    *status = {};
}
int savestate_status_json(char* text, size_t size) {
    if (size > 0) {
        text[0] = '\0';
    }
    return 0;
}

bool savestate_slot_exists(int) {
    return false;
}
bool savestate_slot_mtime(int, time_t*) {
    return false;
}
bool savestate_read_thumb(int, uint32_t*, int, int) {
    return false;
}

void savestate_poll(CPUState*, uint32_t) {}
