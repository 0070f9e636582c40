#include "enhance/widescreen_sites.h"

// Pictures stay as wide as the console's, so no site is needed.
int g_psx_ws_sxy_cull_n = 0;

// clang-format off

void gpu_ws_set_cull_screen_x_sites(const uint32_t*, int) {}
void gpu_ws_set_explicit_cull_sites(const uint32_t*, int, const uint32_t*, int, const uint32_t*, int) {}
void gpu_ws_set_bias_lower_cull_sites(const uint32_t*, int) {}
void gpu_ws_set_slti_lower_cull_sites(const uint32_t*, int) {}
void gpu_ws_set_negsub_cull_sites(const uint32_t*, int) {}
void gpu_ws_set_vxrange_cull_sites(const uint32_t*, int) {}
void gpu_ws_set_depth_cull_sites(const uint32_t*, int) {}
void gpu_ws_set_plane_nx_sites(const uint32_t*, int) {}
void gpu_ws_set_xclip_load_sites(const uint32_t*, int) {}
void gpu_ws_set_branch_cull_sites(const uint32_t*, int, const uint32_t*, int, const uint32_t*, int) {}
void gpu_ws_set_clip_edge_x_load_sites(const uint32_t*, int, int) {}
void psx_ws_set_backdrop_sites(const uint32_t*, int) {}
void gpu_ws_set_signed_x_bound_sites(const WidescreenSite*, int) {}
void gpu_ws_set_packed_x_sites(const WidescreenSite*, int) {}
void gpu_ws_set_angle_sites(const WidescreenSite*, int) {}
void gpu_ws_set_masked_reject_sites(const WidescreenMaskedRejectSite*, int) {}
void gpu_ws_set_cull_keep_sites(const WidescreenCullKeepSite*, int) {}
void gpu_ws_set_cull_scale_sites(const WidescreenCullScaleSite*, int) {}
void gpu_ws_set_sxy_cull_sites(const WidescreenSxyCullSite*, int) {}
void gpu_ws_set_aspect_cone(const WidescreenAspectCone*, const WidescreenAspectConeSite*, int) {}
void gpu_ws_set_auto_hooks(int, int) {}
void gpu_ws_set_cull_imms(const uint32_t*, int, const uint32_t*, int) {}
