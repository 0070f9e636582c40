#include "render/hw_batch.h"

#include <algorithm>

#include "render/hw_records.h"
#include "render/hw_vram.h"
#include "render/hw_wide.h"

namespace {

constexpr int CAPACITY = 3 * 2730;

struct Batch {
    HwVertex vertices[CAPACITY];
    int count = 0;
    HwBatchKind kind = {};
    HwBatchCounts counts = {};
} batch;

// Whether the inner sides of the edges of `a` leave `b` out: then the triangles share no pixel.
bool has_dividing_edge(const HwVertex* a, const HwVertex* b) {
    for (int i = 0; i < 3; ++i) {
        const HwVertex &from = a[i], &to = a[(i + 1) % 3], &inside = a[(i + 2) % 3];
        const auto side = [&](const HwVertex& p) {
            return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x);
        };
        const float inner = side(inside);
        if (side(b[0]) * inner <= 0 && side(b[1]) * inner <= 0 && side(b[2]) * inner <= 0) {
            return true;
        }
    }
    return false;
}

bool lies_over_batch(const HwVertex* vertices, int count) {
    constexpr int MOST_COMPARED = 3 * 100;
    if (batch.count > MOST_COMPARED) {
        return true;
    }
    for (int i = 0; i < batch.count; i += 3) {
        for (int j = 0; j < count; j += 3) {
            const HwVertex *a = batch.vertices + i, *b = vertices + j;
            if (!has_dividing_edge(a, b) && !has_dividing_edge(b, a)) {
                return true;
            }
        }
    }
    return false;
}

}  // namespace

void hw_batch_add(const HwVertex* vertices, int count, HwBatchKind kind, bool order_matters) {
    if (kind != batch.kind || batch.count + count > CAPACITY ||
        (order_matters && lies_over_batch(vertices, count))) {
        hw_batch_flush();
    }
    batch.kind = kind;
    std::copy_n(vertices, count, batch.vertices + batch.count);
    batch.count += count;
}

void hw_batch_flush(int line) {
    const int count = batch.count;
    if (count == 0) {
        return;
    }
    batch.count = 0;
    if (g_debug_server_running) {
        hw_count_batch_end(line, (batch.vertices[0].texture & VERTEX_TEXTURED) != 0);
    }
    if (batch.kind.check) {
        hw_vram_refresh_mask();
    }
    const int targets = hw_wide_needs(batch.vertices, count) ? hw.target_count : 1;
    hw.device->draw({batch.vertices, count, batch.kind, hw.targets, targets});
    ++batch.counts.flushes;
    batch.counts.vertices += uint64_t(count);
}

void hw_batch_forget() {
    batch.count = 0;
}

HwBatchCounts hw_batch_counts() {
    return batch.counts;
}
