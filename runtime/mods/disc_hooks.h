// The disc as mods change it: sectors patched in place, data and audio tracks appended after the
// end. The disc reader asks at every sector. Emulation thread only.
#pragma once

#include <stdint.h>

// From here on the changes of the committed plan show on the disc.
void mod_runtime_enable_disc_patches(void);

// `raw`: 0 for the 2048 bytes of user data, 1 for the 2352 bytes of a whole sector.
void mod_runtime_patch_disc_sector(uint32_t lba, int raw, uint8_t* sector, uint32_t size);

uint32_t mod_runtime_disc_extent_start(void);  // first appended data sector; 0: none
uint32_t mod_runtime_disc_sector_count(uint32_t image_sectors);
int mod_runtime_read_disc_extent(uint32_t lba, int raw, uint8_t* sector, int capacity);  // 1: read

// Appended audio tracks: 0 without any, else their number and one for the data track.
int mod_runtime_cdda_track_count(void);
uint32_t mod_runtime_cdda_track_start(int track);  // 0: the lead-out; 1: the data track

// 0: no such sector. 1: 2352 bytes written. 2: to be read from the image at `*image_lba`.
int mod_runtime_read_cdda_sector(uint32_t lba, uint8_t* sector, int capacity, uint32_t* image_lba);

// The disc that a mod wants in the drive, 0 for none; `*allowed` tells whether it may change now.
int mod_runtime_disc_request(int* allowed);
