#include "gpu/mdec.h"

uint32_t mdec_read(uint32_t) {
    return 0;
}

void mdec_write(uint32_t, uint32_t) {}

void mdec_init() {}
int mdec_dma_write_ready() {
    return 0;
}
int mdec_dma_read_ready() {
    return 0;
}
void mdec_dma_write_word(uint32_t) {}
uint32_t mdec_dma_write_words(const void*, uint32_t) {
    return 0;
}
uint32_t mdec_dma_read_word() {
    return 0;
}
int mdec_recently_active(uint32_t) {
    return 0;
}
uint32_t mdec_get_decode_count() {
    return 0;
}
uint32_t mdec_snapshot_bytes() {
    return 0;
}
int mdec_snapshot_write(void*) {
    return 1;
}
int mdec_snapshot_validate(const void*, uint32_t length) {
    return length == 0;
}
int mdec_snapshot_read(const void*, uint32_t length) {
    return length == 0;
}
