// Faster loading: data reads and seeks shortened without changing what the guest reads. Audio
// streams and CD audio always keep the console's pace. Start-up sets the speeds; the debug server
// and mods use the rest. Emulation thread only.
#pragma once

#include <stddef.h>
#include <stdint.h>

// Divides the delays of data reads and seeks; 1 is the console, 0 the instant mode.
void cdrom_set_speed(int divisor);

// The divisor to use from the moment when the game proper runs, so that the BIOS boots at the
// console's pace. `cdrom_notify_game_started` is that moment.
void cdrom_set_game_speed(int divisor);
int cdrom_get_game_speed(void);
void cdrom_notify_game_started(void);

// Data sectors per video frame in the instant mode, clamped to 1..4096.
void cdrom_set_instant_rate(int sectors_per_frame);
int cdrom_get_instant_rate(void);

// A warm route is a known loading path of the game: a seek to the arming sector, then seeks to the
// entries in order. While the game follows one, sectors come at the route's rate. At most 16 routes
// of 1..64 entries; others are ignored.
void cdrom_register_warm_route(int arm_lba, const uint32_t* entries, int count,
                               int sectors_per_frame);
void cdrom_warm_route_set_enabled(bool enabled);

// JSON members without braces; returns their length.
int cdrom_warm_route_stats_json(char* buffer, size_t size);

// For 180 video frames after a state was loaded, nothing that the drive owes the guest takes longer
// than a moment. The frontend step counts the frames.
void cdrom_accelerate_after_savestate(void);
void cdrom_savestate_boost_vblank(void);
int cdrom_savestate_boost_vblanks_remaining(void);
bool cdrom_savestate_cd_wait_active(void);  // boosted, and the guest still waits for the drive

// Completes the guest's running read at once from `count` sectors that the caller holds.
// `last_sector` are the last one's 2048 bytes, checked against the disc; `copy` places the data in
// guest RAM and may still refuse. False: nothing changed, the read goes on by itself.
bool cdrom_resident_complete_read(uint32_t lba, uint32_t count, const uint8_t* last_sector,
                                  bool (*copy)(void* user), void* user);

// Delivers the next sector of the running read at once, from 2048 bytes that equal the disc's.
bool cdrom_resident_feed_sector(uint32_t lba, const uint8_t* data);
