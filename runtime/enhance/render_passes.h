// Extra passes over the game's drawing code, for pictures between frames and for stereo. A plugin
// starts them; guest time stands still and everything is put back afterwards. None runs in this
// program. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void render_pass_reset_session(void);  // at every session start

// Whether a pass could run now: 0, else a reason code.
uint32_t psx_mod_render_pass_status(void);
uint32_t psx_mod_render_local_view_status(void);
uint32_t psx_mod_render_stereo_status(void);
int psx_mod_local_view_scope(void);  // 1 while a local view is drawn

// The memory bus asks these while g_psx_render_pass_active is set. A read that is not allowed gives
// 0; a store returns -1 when it was made, else the class of device that dropped it.
int render_pass_mmio_read_allowed(uint32_t address, int width);

typedef struct RenderPassMemory {
    uint8_t* ram;
    uint32_t ram_size;
    uint8_t* scratchpad;
    uint32_t scratchpad_size;
    int cache_isolated;
    void (*write_port)(uint32_t address, uint32_t value, int width);
} RenderPassMemory;

int render_pass_store_to(const RenderPassMemory* memory, uint32_t address, uint32_t value,
                         int width);

#define RENDER_PASS_DEVICES 6
extern uint64_t g_render_pass_dropped_writes[RENDER_PASS_DEVICES];  // by class

// Renderers ask before they write to VRAM: 1 when a pass must not change that rectangle.
int pass_refuse_write(const char* what, int x, int y, int width, int height);

// Shows a picture between frames that is due at this time of the performance counter; 0: none is.
int pass_gen_present(uint64_t time);

// Whether a stereo pair is still young enough to be shown.
int render_pass_stereo_pair_fresh(uint64_t pair_cycle, uint64_t now_cycle, uint64_t vblank_cycles);

typedef struct RenderPassStats {
    uint64_t plans, planned, wanted, refused;
    uint64_t passes, aborted, discarded;
} RenderPassStats;

typedef struct RenderStereoStats {
    uint64_t pairs, shed, empty, failures;
    double average_pair_ms, last_pair_ms;
    uint64_t verify, mismatch;
} RenderStereoStats;

void render_pass_get_stats(RenderPassStats* stats);
void render_stereo_get_stats(RenderStereoStats* stats);

PSX_C_END
