#include "spu/resampler.h"

// No sound is carried yet.

struct Resampler {};
Resampler sdl_audio_buf;

void rab_config_defaults(ResamplerConfig* config) {
    *config = {2, 48000, 48000, 32, 512, 180, 280, 0.02, 0, 0.005, 75, 0.75, 1.0};
}
int rab_init(Resampler*, const ResamplerConfig*) {
    return 1;
}
void rab_free(Resampler*) {}
void rab_resume_after_sink(Resampler*) {}
