// The last things that happened to VRAM on the graphics card, for whoever asks the
// debug server why a picture is wrong. Nothing is kept while no server runs. Written by the thread
// that draws; readers take the card back first (hw_take_back).
#pragma once

#include <cstdint>

#include "debug/hooks.h"
#include "gpu/pixel_rect.h"

enum HwRecordKind : uint8_t {
    HW_UPLOADED = 1,  // from RAM to the card
    HW_FILLED,
    HW_COPIED_FROM,
    HW_COPIED_TO,
    HW_DREW,
    HW_PACKED,     // picture to words
    HW_READ_BACK,  // words to RAM
    HW_PRESENTED,
    HW_RECEIVED,  // the CPU wrote it into RAM
    HW_PEEKED,
    HW_COMPARED
};

struct DrawCommand;
struct HwVertex;

struct HwRecord {
    uint32_t frame;
    HwRecordKind kind;
    uint16_t x0, y0, x1, y1;  // inclusive
};

void hw_keep_record(HwRecordKind kind, const PixelRect& area);
inline void hw_record(HwRecordKind kind, const PixelRect& area) {
    if (g_debug_server_running) {
        hw_keep_record(kind, area);
    }
}

uint64_t hw_record_total();
bool hw_record_get(uint64_t index, HwRecord* record);  // false: overwritten, or not there yet

// ---- What becomes of triangles ----

// PSX_PGXP_TRI_LOG names a file that gets a line for each triangle, and a "C" where sorting starts
// anew, while another file lies beside it whose name has ".on" at its end. A line tells: G without
// and T with a texture, whether it is sorted, its blend mode or -1, whether depths are known; for
// each corner its place and depth; the drawing area.
extern const bool g_hw_logs_triangles;
void hw_log_triangle(const DrawCommand& command, const int (&corners)[3], const HwVertex* vertices,
                     bool sorted);
void hw_log_new_scene();

// ---- Why batches ended ----

// The places in the code, by their lines, that had a batch drawn, and how often.
struct HwBatchSite {
    int line;
    uint64_t count;
};
constexpr int HW_MOST_BATCH_SITES = 128;

void hw_count_batch_end(int line, bool textured);
int hw_batch_sites(bool textured, HwBatchSite* sites, int most);
