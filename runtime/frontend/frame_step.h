// The host's part of a guest frame: events, pads, sound, pacing and the picture, in a fixed order.
// There is no other main loop: the GPU calls the step at every VBlank, with the guest standing
// still. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/time/frame_count.h"

// The callback for gpu_set_vblank_callback.
void sdl_vblank_present(void);

// A new session starts: forgets the schedule and what was presented last.
void present_session_reset(void);

// The game stood still, or has jumped to another moment: clocks, counters and detectors begin anew,
// so that it neither races nor takes old for new.
void frontend_was_interrupted();
