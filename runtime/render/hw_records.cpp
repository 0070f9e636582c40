#include "render/hw_records.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string>

#include "core/time/frame_count.h"
#include "gpu/draw_command.h"
#include "render/hw_draw.h"
#include "support/environment.h"
#include "support/record_ring.h"

const bool g_hw_logs_triangles = environment_text("PSX_PGXP_TRI_LOG") != nullptr;

namespace {

RecordRing<HwRecord, 65536> records;

struct BatchSites {
    HwBatchSite sites[HW_MOST_BATCH_SITES];
    int count = 0;
} batch_sites[2];  // of untextured and textured triangles

// Null: nobody wants it now.
std::FILE* triangle_log() {
    static const std::string path = environment_text("PSX_PGXP_TRI_LOG"), wish = path + ".on";
    static std::FILE* file = nullptr;
    std::error_code error;
    const bool wanted = std::filesystem::exists(wish, error);
    if (wanted && !file) {
        file = std::fopen(path.c_str(), "a");
    } else if (!wanted && file) {
        std::fclose(file);
        file = nullptr;
    }
    return file;
}

}  // namespace

void hw_log_triangle(const DrawCommand& command, const int (&corners)[3], const HwVertex* vertices,
                     bool sorted) {
    std::FILE* const file = triangle_log();
    if (!file) {
        return;
    }
    const bool has_depths = command.has(DRAW_PRECISE) && command.has(DRAW_DEPTH);
    std::fprintf(file, "%c %d %d %d", command.has(DRAW_TEXTURED) ? 'T' : 'G', sorted, command.blend,
                 has_depths);
    for (int i = 0; i < 3; ++i) {
        const float depth = has_depths ? command.vertices[corners[i]].depth : 0;
        std::fprintf(file, " %.3f %.3f %.1f", double(vertices[i].x), double(vertices[i].y),
                     double(depth));
    }
    const PixelRect& area = hw_drawing.area;
    std::fprintf(file, " area %d %d %d %d\n", area.x0, area.y0, area.x1, area.y1);
}

void hw_log_new_scene() {
    if (std::FILE* const file = triangle_log()) {
        std::fputs("C\n", file);
    }
}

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
