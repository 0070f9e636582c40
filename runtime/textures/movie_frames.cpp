#include "textures/movie_frames.h"

#include <cstdio>

// No folder of frames is configured.
// clang-format off

int gpu_fmv_hd_lookup(const uint32_t*, int, int, int, const GpuFmvRequest*, GpuFmvFrame*) { return 0; }
void gpu_fmv_hd_reset_tracking() {}
void gpu_fmv_hd_shutdown() {}
int gpu_fmv_hd_debug_json(char* text, int size) { return std::snprintf(text, size_t(size), "\"enabled\":0"); }
