// The mounted disc as the drive sees it: an image with what mods lay over it, which is sectors
// changed in place, a data track appended after the end, and audio tracks of their own. Emulation
// thread only.
#pragma once

#include <stdint.h>

namespace PS1 {
class ISOReader;
}
using PsxDisc = PS1::ISOReader;

// Null with a line on standard error when the image does not open.
PsxDisc* iso_open(const char* path);
void iso_close(PsxDisc* disc);

// True with 2048 bytes of user data, 2352 bytes of raw sector or 12 bytes of subchannel Q written.
// Each fails when `capacity` is smaller. Any of these functions may be asked about no disc.
bool iso_read_sector(PsxDisc* disc, uint32_t lba, uint8_t* out, int capacity);
bool iso_read_raw_sector(PsxDisc* disc, uint32_t lba, uint8_t* out, int capacity);
bool iso_read_subq(PsxDisc* disc, uint32_t lba, uint8_t* out, int capacity, int* crc_valid);

uint32_t iso_sector_count(PsxDisc* disc);
uint32_t iso_track_count(PsxDisc* disc);  // 1 without a disc
uint32_t iso_track_start_lba(PsxDisc* disc, uint32_t track);
uint32_t iso_track_pregap_lba(PsxDisc* disc, uint32_t track);
bool iso_track_is_audio(PsxDisc* disc, uint32_t track);

// The same for playing audio. When mods bring audio tracks, only those and the data track exist
// here. Track 0 then starts at the lead-out.
uint32_t iso_cdda_sector_count(PsxDisc* disc);
uint32_t iso_cdda_track_count(PsxDisc* disc);
uint32_t iso_cdda_track_start_lba(PsxDisc* disc, uint32_t track);
uint32_t iso_cdda_track_pregap_lba(PsxDisc* disc, uint32_t track);
bool iso_cdda_track_is_audio(PsxDisc* disc, uint32_t track);
bool iso_read_cdda_sector(PsxDisc* disc, uint32_t lba, uint8_t* out, int capacity);
