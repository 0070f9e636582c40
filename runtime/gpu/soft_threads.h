// The software renderer beside the emulation. While it is the renderer in use, what the guest draws
// is recorded and drawn by threads of its own: one for the console's resolution, several for a
// finer picture. Whoever reads or writes VRAM himself first waits until everything recorded is
// drawn; gpu_get_vram() and the renderer's operations (gpu/renderer_table.h) do. The picture is the
// same, whatever the number of threads. Emulation thread only.
#pragma once

#include <cstdint>

// As many as suit the machine and the picture; none on a single core, or as PSX_DRAW_THREADS says.
void soft_threads_start();
void soft_threads_start_some(int count);  // at most 4
void soft_threads_stop();                 // everything recorded is drawn

// Copies pixels of VRAM to the same place of a copy, as soon as everything recorded so far is
// drawn. The copy is complete after soft_threads_finish.
void soft_threads_copy_out(int x, int y, int w, int h, uint16_t* to);

extern bool g_soft_threads_behind;  // something recorded may not be drawn yet
void soft_threads_wait();
inline void soft_threads_finish() {
    if (g_soft_threads_behind) {
        soft_threads_wait();
    }
}
