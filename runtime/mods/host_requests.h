// What the plugins of the running plan ask of the host: look, sound, rewind, resolution. They
// stand in g_mod_changes; start-up applies what is there after plugin activation.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// -1 in a field keeps the player's own setting.
typedef struct PsxHostEnhRequests {
    int32_t crt_requested;
    int32_t screen_kind;  // 1 CRT, 2 composite, 3 Trinitron
    int32_t scanlines;
    int32_t strength;  // percent
    int32_t image_requested;
    int32_t smoothing;
    int32_t texture_filter;  // 0 nearest, 1 bilinear, 3 xBR
    int32_t fmv_filter;      // 0 nearest, 1 bilinear, 2 sharp, 3 bicubic
    int32_t audio_requested;
    int32_t rewind_requested;
    int32_t rewind_depth;
    int32_t rewind_interval;  // frames
    int32_t resolution_requested;
    int32_t resolution;  // internal resolution code; 0: the configuration's
} PsxHostEnhRequests;

PSX_C_BEGIN

void psx_host_enh_requests(PsxHostEnhRequests* requests);  // copies them

void psx_host_enh_request_crt(int screen_kind, int scanlines, int strength);
void psx_host_enh_request_image(int smoothing, int texture_filter, int fmv_filter);
void psx_host_enh_request_audio(void);
void psx_host_enh_request_rewind(int depth, int interval);
void psx_host_enh_request_resolution(int code);

// What applies a changed request while the game runs; the second one returns 0 when it failed.
void psx_host_enh_set_live_applier(void (*apply)(void));
void psx_host_enh_set_resolution_applier(int (*apply)(void));
int psx_host_enh_apply_live(void);  // 1: somebody applied it
int psx_host_enh_apply_resolution_live(void);

// Internal resolution in lines that a plugin asks for; 0: none.
int psx_mod_internal_resolution_request(void);

PSX_C_END
