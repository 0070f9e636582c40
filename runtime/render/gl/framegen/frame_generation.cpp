#include "enhance/frame_generation.h"

#include <cstdio>

#include "support/c_results.h"

// Only real frames are shown.
// clang-format off

void gl_renderer_set_frame_generation(int) {}
int gl_renderer_frame_generation() { return 0; }
void gl_renderer_set_frame_generation_method(int) {}
int gl_renderer_frame_generation_method() { return FRAME_GENERATION_REDRAW; }
void gl_renderer_frame_gen_configure(double, double) {}
void gl_renderer_frame_gen_hold(int, double) {}
double gl_renderer_frame_gen_real_share() { return 1.0; }
void gl_renderer_frame_gen_counts(uint64_t* generated, uint64_t* real) { clear_results(generated, real); }
void gl_renderer_frame_gen_costs(uint64_t* generated, uint64_t* samples, uint64_t* total_ns) { clear_results(generated, samples, total_ns); }
int gl_renderer_frame_gen_json(char* text, int size) { return std::snprintf(text, size_t(size), "\"enabled\":0"); }
void gl_renderer_fg_source(const uint32_t*, const int32_t*, const int32_t*, const int32_t*, const int32_t*) {}
uint64_t fg_tick(void*, uint64_t) { return 0; }
void fg_present_real() {}
void fg_trip(const char*) {}
