#include "spu/smooth_mix.h"

void spu_shadow_set_enabled(int) {}
void spu_shadow_reset() {}
void spu_shadow_process(int16_t*, uint32_t) {}
