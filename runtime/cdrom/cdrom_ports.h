// The console's CD-ROM drive as the rest of the program meets it: four byte ports, guest time, DMA
// channel 3 and the save state. The memory bus forwards port accesses here and guest time drives
// the disc. Emulation thread only.
#pragma once

#include <stddef.h>
#include <stdint.h>

// Resets the drive to its state after power-on. With a path the image there replaces the mounted
// disc; with null the disc stays. The speed settings and the disc roster keep their values.
void cdrom_init(const char* disc_path);

// The ports 0x1F801800 to 0x1F801803; any other address reads 0 and takes no write.
uint8_t cdrom_read(uint32_t address);
void cdrom_write(uint32_t address, uint8_t value);

// Guest cycles until the drive next needs service; 0xFFFFFFFF for none, and always without bit 2
// (the drive's interrupt line) in the device mask.
uint32_t cdrom_cycles_to_irq(uint32_t device_mask);

// Lets guest cycles pass: responses, interrupts and sectors that fall due are delivered.
void cdrom_advance(uint32_t cycles);
void cdrom_tick(void);  // one millisecond of guest time

// DMA channel 3. `cdrom_dma_ready` tells whether a word waits; a read without one gives 0.
bool cdrom_dma_ready(void);
uint32_t cdrom_dma_read(void);

// The sector is used up. Who reads on gets one of its last bytes again and again.
bool cdrom_dma_sector_ended(void);
uint32_t cdrom_dma_filler(void);

uint32_t cdrom_dma_sector_word_count(void);  // words of the sector being taken

// A disc is mounted and the lid is closed.
bool cdrom_has_disc(void);
uint32_t cdrom_mounted_sector_count(void);  // 0 without a disc
uint32_t cdrom_mounted_track_count(void);

// What is being read. The generation changes with every seek target, seek and disc change, so it
// tells one stream (a movie, say) from the next. LBAs are -1 before the first target or sector.
bool cdrom_xa_stream_active(void);    // XA audio is being played
bool cdrom_fmv_stream_pending(void);  // ... or a stream runs that may carry some
bool cdrom_data_read_active(void);    // a stream runs that is no XA audio
bool cdrom_load_in_progress(void);    // data is being loaded, or was within the last 30 frames
uint64_t cdrom_get_stream_generation(void);
int32_t cdrom_get_setloc_lba(void);
int32_t cdrom_get_stream_start_lba(void);
int32_t cdrom_get_delivered_lba(void);

// Section 11 of a save state. `validate` judges a section without touching the drive; `read` judges
// it again and then takes it over whole, or changes nothing and returns false.
size_t cdrom_snapshot_bytes(void);
bool cdrom_snapshot_write(void* buffer);
bool cdrom_snapshot_validate(const void* data, size_t length);
bool cdrom_snapshot_read(const void* data, size_t length);
void cdrom_resync_deadlines_after_restore(void);
