// Carries sound from the game's clock to the host's: a ring that is filled by the emulation thread
// and emptied by SDL's audio thread, at a rate that keeps its fill at the target. Both hold the
// device's lock meanwhile.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

struct ResamplerConfig {
    int32_t channels;
    double input_rate, output_rate;
    int32_t taps, phases;
    double target_fill_ms, max_fill_ms;
    double proportional_gain;
    double integral_gain;   // per second
    double max_correction;  // ratio
    double error_filter_ms;
    double slew_percent_per_second;
    double dead_band_ms;
};

struct Resampler;

PSX_C_BEGIN

extern Resampler sdl_audio_buf;  // the one between game and host

void rab_config_defaults(ResamplerConfig* config);
int rab_init(Resampler* resampler, const ResamplerConfig* config);  // 0, else what is wrong
void rab_free(Resampler* resampler);

// After a time without sound: waits for the ring to fill, and forgets the drift.
void rab_resume_after_sink(Resampler* resampler);

PSX_C_END
