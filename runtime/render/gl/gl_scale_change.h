// Changes the internal resolution of the OpenGL renderer while the game runs. Emulation thread
// only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

int gl_renderer_internal_scale_live_capable(void);
int gl_renderer_set_internal_scale_live(int scale);  // the new scale, or 0 when refused

PSX_C_END
