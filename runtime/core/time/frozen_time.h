// Lets host features run guest code while the devices stand still. A frozen span (extra render
// passes) always leaves guest time as it was; an uncharged span (mods) does so unless it passes its
// budget. One span at a time. Emulation thread only.
#pragma once

#include <stdint.h>

extern int g_psx_guest_time_frozen;

// An extra render pass runs (enhance/render_passes.h). Its stores into RAM take the short way, as
// all of RAM is put back; everything else that it does goes through the memory bus, which looks.
extern int g_psx_render_pass_active;

// What `begin` sets aside; the caller keeps it until `end`.
typedef struct PsxFrozenTime {
    uint64_t cycle_count;
    uint64_t next_service_cycle;
    int32_t in_device_service;
    uint32_t cycle_scale[3];
} PsxFrozenTime;

// A `budget` of 0 cycles is endless. `over_budget` (may be null) is called once when it is passed,
// so that the caller can give the pass up. 0 when a span is running already.
int psx_cycle_freeze_begin(PsxFrozenTime* saved, uint64_t budget, void (*over_budget)(void));
void psx_cycle_freeze_end(const PsxFrozenTime* saved);

// Past its budget the span turns into ordinary time; `end` then returns 0.
int psx_cycle_uncharged_begin(PsxFrozenTime* saved, uint64_t budget);
uint64_t psx_cycle_uncharged_counted(void);  // cycles used so far
int psx_cycle_uncharged_end(const PsxFrozenTime* saved);

// Guest time reached the deadline while frozen.
void psx_frozen_time_at_deadline(void);
