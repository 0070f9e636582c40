// Draws a menu into a picture in memory, over what is there. Needs no graphics card. The thread
// that owns the model.
#pragma once

#include <cstdint>

struct BrannicRuntimeUi;

// 0xAARRGGBB. A closed menu still shows its toast.
void brannic_runtime_ui_render_argb8888(BrannicRuntimeUi* ui, uint32_t* pixels, int width,
                                        int height, int stride_bytes);
