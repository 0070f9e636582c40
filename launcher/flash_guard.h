// Protects viewers from rapid flashing: large jumps of a picture's mean colour are softened towards
// the last frame that was shown. A host may run every frame through it before it presents them. One
// guard serves one stream of frames on one thread.
#pragma once

#include <stdint.h>

typedef struct BrannicFlashGuard BrannicFlashGuard;

typedef struct BrannicFlashGuardStats {
    uint64_t frames_seen;
    uint64_t frames_limited;
    uint64_t flicker_events;
    int32_t largest_change;  // of a mean colour between two frames, 0 to 255
    int32_t active;          // 1: flicker was seen a moment ago
} BrannicFlashGuardStats;

BrannicFlashGuard* brannic_flash_guard_create(void);  // null when memory is out
void brannic_flash_guard_destroy(BrannicFlashGuard* guard);

// The change of a mean colour that passes untouched, 0 to 255; 0 switches the guard off.
void brannic_flash_guard_set_limit(BrannicFlashGuard* guard, int limit);
int brannic_flash_guard_get_limit(const BrannicFlashGuard* guard);

void brannic_flash_guard_reset(BrannicFlashGuard* guard);  // the next frame follows on nothing

// Pixels are blue, green, red and alpha in memory; the stride is in bytes. 1 when the frame was
// changed.
int brannic_flash_guard_apply(BrannicFlashGuard* guard, uint32_t* pixels, int width, int height,
                              int stride);

void brannic_flash_guard_get_stats(const BrannicFlashGuard* guard, BrannicFlashGuardStats* stats);
