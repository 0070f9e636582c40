// Lets disc loads run without pacing, and skips films, where the player or a mod wants it.
// Emulation thread only.
#pragma once

#include <cstdint>

extern int g_turbo_loads_enabled;
extern uint64_t g_turbo_loads_frames;  // frames that ran accelerated

// How films are skipped, for the debug server. Each pointer may be null.
void debug_get_fmv_config(int* skip, uint32_t* total_table, uint32_t* movie_id, int* no_xa_hold,
                          const char** config_path);

// Each decides for the frame that begins. Skipping a film also presses what ends it, so it comes
// after the pads were sampled.
bool follow_disc_load();
bool skip_film();

void forget_film();
