// How fast the game runs and how its frames meet the display: the period that the frontend step
// waits for, and whether the driver's vsync may help. Emulation thread only, but for the wait.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

PSX_C_BEGIN

// Set after repeated slow presents; from then on no renderer gets a swap interval.
extern int g_present_vsync_disabled;

// A new session starts: forgets the schedule and what was presented last.
void present_session_reset(void);

// Follows a change of the guest's video standard.
void sync_guest_cadence_to_video_standard(void);

// Looks up the refresh rate of the window's display, at most once a second unless `force_detect`.
// `force` adopts it even where nothing changed.
void refresh_host_display_cadence(int force, int force_detect);

int present_effective_swap_interval(void);  // 0, 1, or -1 for adaptive
void apply_present_cadence(void);           // hands it to the renderer in use
void log_present_cadence(void);

int psx_present_vsync_owns_cadence(void);
int host_driver_vsync_unreliable(void);

// Sleeps and spins until `deadline`, for one `slice` at most; all in ticks of a clock that runs at
// `frequency`. Returns the ticks waited. Any thread.
uint64_t psx_host_wait_until(uint64_t deadline, uint64_t frequency, uint64_t slice);

// Idle waits that this build was made with; -1 for none.
inline int psx_build_idle_wait_configure(void) {
    return -1;
}

PSX_C_END
