#include "frontend/load_and_movie_skip.h"

int g_turbo_loads_enabled = 0;
uint64_t g_turbo_loads_frames = 0;
