// Collects triangles and draws as many as possible at once. Everything that the console's
// primitives can differ in travels with the vertices, so only a few rare states end a batch.
// Private to render/; the thread that draws.
#pragma once

#include "render/hw_device.h"

// `count` is 3, or 6 for two triangles that do not overlap. Where `order_matters`, pixels are drawn
// in two steps, which must not mix with the steps of what lies over them: then only triangles side
// by side share a batch.
void hw_batch_add(const HwVertex* vertices, int count, HwBatchKind kind, bool order_matters);

// `line`: of the caller, for statistics.
void hw_batch_flush(int line = __builtin_LINE());
void hw_batch_forget();  // without drawing it

struct HwBatchCounts {
    uint64_t vertices, flushes;
};
HwBatchCounts hw_batch_counts();
