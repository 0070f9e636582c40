// Keeps the two copies of VRAM together: the 1x copy in RAM, which the guest reads, and the finer
// one on the graphics card. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

void gl_renderer_sync_cpu(void);           // the copy in RAM is whole after this
void gl_renderer_flush_cpu_uploads(void);  // what the guest wrote reaches the card
void gl_renderer_restage_vram_after_savestate(void);

// While on, the software renderer decides what VRAM holds and OpenGL only shows a finer picture.
void gl_renderer_set_cpu_auth_dual(int on);
int gl_renderer_cpu_auth_dual(void);

PSX_C_END
