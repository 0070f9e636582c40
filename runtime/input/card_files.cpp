#include "input/card_files.h"

// There are no memory cards yet.

void memcard_init_slots(const char*, const MemcardOptions*) {}
void memcard_flush_all() {}
int memcard_is_present(int) {
    return 0;
}
int memcard_read_sector(int, uint32_t, uint8_t*) {
    return -1;
}
int memcard_write_sector(int, uint32_t, const uint8_t*) {
    return -1;
}
int memcard_summary_path(const char*, MemcardSummary* summary) {
    *summary = {};
    return 0;
}
void memcard_set_extension_codec(MemcardDecoder, MemcardEncoder) {}
int memcard_extension_codec_active() {
    return 0;
}
