// What the program's own plugins want of look, sound, rewind and resolution, as players chose it.
// All but the rewind goes into the mods' settings (g_settings_sources.mods), in their numbers; -1
// keeps the player's own. Start-up applies what stands there after plugin activation. Emulation
// thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void psx_host_enh_request_crt(int screen_kind, int scanlines, int strength);  // percent
void psx_host_enh_request_image(int smoothing, int texture_filter, int fmv_filter);
void psx_host_enh_request_audio(void);
void psx_host_enh_request_rewind(int depth, int interval);  // frames
void psx_host_enh_request_resolution(int code);             // 0: as it is configured

// What applies a changed request while the game runs; the second one returns 0 when it failed.
void psx_host_enh_set_live_applier(void (*apply)(void));
void psx_host_enh_set_resolution_applier(int (*apply)(void));
int psx_host_enh_apply_live(void);  // 1: somebody applied it
int psx_host_enh_apply_resolution_live(void);

// Internal resolution in lines that a plugin asks for; 0: none.
int psx_mod_internal_resolution_request(void);

PSX_C_END
