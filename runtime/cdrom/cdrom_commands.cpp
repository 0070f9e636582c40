#include "cdrom/cdrom_commands.h"

void cdrom_init(const char*) {}
uint8_t cdrom_read(uint32_t) {
    return 0;
}
void cdrom_write(uint32_t, uint8_t) {}
uint32_t cdrom_cycles_to_irq(uint32_t) {
    return UINT32_MAX;
}
void cdrom_advance(uint32_t) {}
void cdrom_tick(void) {}
bool cdrom_dma_ready(void) {
    return false;
}
uint32_t cdrom_dma_read(void) {
    return 0;
}
uint32_t cdrom_dma_sector_word_count(void) {
    return 512;
}
bool cdrom_has_disc(void) {
    return false;
}
uint32_t cdrom_mounted_sector_count(void) {
    return 0;
}
uint32_t cdrom_mounted_track_count(void) {
    return 0;
}
bool cdrom_xa_stream_active(void) {
    return false;
}
bool cdrom_fmv_stream_pending(void) {
    return false;
}
bool cdrom_data_read_active(void) {
    return false;
}
bool cdrom_load_in_progress(void) {
    return false;
}
uint64_t cdrom_get_stream_generation(void) {
    return 1;
}
int32_t cdrom_get_setloc_lba(void) {
    return -1;
}
int32_t cdrom_get_stream_start_lba(void) {
    return -1;
}
int32_t cdrom_get_delivered_lba(void) {
    return -1;
}
size_t cdrom_snapshot_bytes(void) {
    return 0;
}
bool cdrom_snapshot_write(void*) {
    return false;
}
bool cdrom_snapshot_validate(const void*, size_t) {
    return false;
}
bool cdrom_snapshot_read(const void*, size_t) {
    return false;
}
void cdrom_resync_deadlines_after_restore(void) {}
