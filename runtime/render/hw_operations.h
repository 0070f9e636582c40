// A hardware renderer as the GPU sees it: the operations that OpenGL and Vulkan have in common.
// What draws is mirrored: while the copy of VRAM in RAM has to be right without being read back
// from the card, the software renderer draws the same. Without a device it draws alone. Emulation
// thread only.
#pragma once

#include <cstdint>

#include "gpu/renderer_table.h"
#include "render/render_thread.h"

// For a renderer's own table, which adds scale and texture filter.
GpuBackendOps hw_operations();

// GpuBackendOps::hd_texture_note of a renderer that shows texture packs.
void hw_note_texture(int kind, int x, int y, int w, int h, int src_x, int src_y);

// What presenters do for the rest of the program (gpu/renderer.h).
void hw_fetch_vram();    // the copy in RAM is whole after this
void hw_restage_vram();  // after a state was loaded: the card takes over what RAM holds now

// ---- With a render thread, which then draws everything that the GPU asks for ----

bool hw_thread_start(const RenderThreadConfig& config);
void hw_thread_stop();

// Whoever touches the card, or what the code around it knows, calls this first. The thread goes on
// with the next operation of the GPU, or with the next frame when this happens again and again.
// `reason` is a literal.
void hw_take_back(const char* reason);

// A guest frame has ended. Unless `allowed`, the emulation draws by itself until it is.
void hw_thread_frame_end(bool allowed);
bool hw_thread_is_allowed();  // and there is one

// Whether an operation is to be recorded. False: it is this thread's to do, which now may.
bool hw_thread_draws();

// The card's part of an operation: now, or by the render thread.
template <auto card, typename... Args>
void hw_on_card(Args... args) {
    if (hw_thread_draws()) {
        rt_record<card>(args...);
    } else {
        card(args...);
    }
}

// While on, the software renderer decides what VRAM holds and the card only shows a finer picture.
void hw_set_dual(bool on);

// Counts since the last call: pictures that were left out because nothing had changed, pictures
// that were shown, and changes of VRAM; besides, how many pictures are still shown in any case.
void hw_present_probe_take(uint64_t* skipped, uint64_t* presented, uint64_t* changes, int* forced);
// Whether something changed in this part of VRAM since it was last shown.
int hw_present_rect_dirty(int x, int y, int width, int height);
