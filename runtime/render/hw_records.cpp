#include "render/hw_records.h"

#include <algorithm>

#include "core/time/frame_count.h"
#include "support/record_ring.h"

namespace {

RecordRing<HwRecord, 65536> records;

struct BatchSites {
    HwBatchSite sites[HW_MOST_BATCH_SITES];
    int count = 0;
} batch_sites[2];  // of untextured and textured triangles

}  // namespace

void hw_keep_record(HwRecordKind kind, const PixelRect& area) {
    records.add({uint32_t(s_frame_count), kind, uint16_t(area.x0), uint16_t(area.y0),
                 uint16_t(area.x1), uint16_t(area.y1)});
}

uint64_t hw_record_total() {
    return records.total();
}
bool hw_record_get(uint64_t index, HwRecord* record) {
    return records.get(index, record);
}

void hw_count_batch_end(int line, bool textured) {
    BatchSites& known = batch_sites[textured];
    HwBatchSite* const end = known.sites + known.count;
    HwBatchSite* const site = std::find_if(
        known.sites, end, [line](const HwBatchSite& entry) { return entry.line == line; });
    if (site != end) {
        ++site->count;
    } else if (known.count < HW_MOST_BATCH_SITES) {
        known.sites[known.count++] = {line, 1};
    }
}

int hw_batch_sites(bool textured, HwBatchSite* sites, int most) {
    const BatchSites& known = batch_sites[textured];
    const int count = std::clamp(most, 0, known.count);
    std::copy_n(known.sites, count, sites);
    return count;
}
