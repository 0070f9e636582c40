// Effects over the finished picture: bloom, and chains of shaders from a file. Emulation thread
// only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

void gl_renderer_set_bloom(float strength);  // 0 (off) to 2

// Reads a chain file; "" or null removes the chain. PSX_POST_SHADER goes before.
void gl_renderer_set_post_shader(const char* path);

PSX_C_END
