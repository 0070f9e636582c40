// How much precise geometry the GPU wants from the CPU core: for extra render passes of mods, for
// wide pictures, and for textures in perspective. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- Extra render passes ----

void psx_mod_set_render_projective(int on);
int gpu_render_projective_begin(void);  // around each pass; 0 when it cannot be precise
void gpu_render_projective_end(void);
int gpu_render_projective_enabled(void);  // wanted, and inside a pass

// ---- Wide pictures and textures ----

void psx_mod_set_native_wide_projection_correction(int on);
int gpu_ws_native_wide_projection_correction(uint64_t* recovered);  // `recovered` may be null
void psx_mod_set_native_wide_near_clip(int on);  // changes nothing: what is near is cut anyway

// Switches precise values on while anybody needs them. After a change of who does.
void gpu_pgxp_rederive_enable(void);

void gpu_texture_correction_set(int on);
int gpu_texture_correction_enabled(void);

PSX_C_END
