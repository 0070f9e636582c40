// A second mix of the voices, in floating point and with a finer interpolation, that the player may
// ask for. The voices add to it while it is on; it replaces the console's mix only while it has
// proved to sound the same. Emulation thread only.
#pragma once

#include <stdint.h>

#include "spu/spu_voices.h"

typedef struct SpuSmoothInfo {
    int32_t enabled, proven;
    uint64_t reverts;
    float correlation, level_ratio, gain;  // of the last comparison
    char reason[160];                      // why it was given up last
} SpuSmoothInfo;

// The player's setting, before spu_init. PSX_AUDIO_SHADOW goes before it.
void spu_shadow_set_enabled(int on);
int spu_shadow_enabled(void);

void spu_shadow_reset(void);  // spu_init calls it

void spu_shadow_get_info(SpuSmoothInfo* info);

// Of the block of sound being mixed: the voices' sum by side and frame, in the console's units.
struct SpuSmoothMix {
    bool on;
    float sides[2][SPU_MAX_FRAMES];
};

extern SpuSmoothMix g_spu_smooth;

// The mixer shows every finished block; it may come back changed.
void spu_smooth_process(int16_t (*block)[2], uint32_t frames);
