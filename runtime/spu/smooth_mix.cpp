#include "spu/smooth_mix.h"

void spu_shadow_set_enabled(int) {}
