#include "enhance/render_passes.h"

uint64_t g_render_pass_dropped_writes[RENDER_PASS_DEVICES];

// Status 3: render passes are disabled.
// clang-format off

void render_pass_reset_session() {}
uint32_t psx_mod_render_pass_status() { return 3; }
uint32_t psx_mod_render_local_view_status() { return 3; }
uint32_t psx_mod_render_stereo_status() { return 3; }
int psx_mod_local_view_scope() { return 0; }
int render_pass_mmio_read_allowed(uint32_t, int) { return 1; }
int render_pass_store_to(const RenderPassMemory*, uint32_t, uint32_t, int) { return -1; }
int pass_refuse_write(const char*, int, int, int, int) { return 0; }
int pass_gen_present(uint64_t) { return 0; }
int render_pass_stereo_pair_fresh(uint64_t, uint64_t, uint64_t) { return 0; }
void render_pass_get_stats(RenderPassStats* stats) { *stats = {}; }
void render_stereo_get_stats(RenderStereoStats* stats) { *stats = {}; }
