#include "gpu/backdrop_detector.h"

#include <algorithm>
#include <vector>

#include "core/time/frame_count.h"
#include "enhance/widescreen.h"
#include "gpu/gpu_ports.h"

int g_backdrops_watched;
uint64_t g_backdrop_frame = uint64_t(-1);

namespace {

// The wider picture in columns and bands. A column has a bit for each band that is covered in it.
constexpr int COLUMN = 8, MOST_COLUMNS = 1024, MOST_BANDS = 32;
constexpr uint64_t NEVER = uint64_t(-1000), LATELY = 7;
constexpr uint32_t ENOUGH = 90;  // percent

struct Grid {
    bool open = false;  // rectangles still come
    uint64_t frame = NEVER;
    int width = 0, margin = 0;
    int origin = 0, band = 0, bands = 0;
    uint32_t rectangles = 0;
    int left = 0, right = 0;
    std::vector<uint32_t> columns;
} grid;

BackdropFindings findings = {.frame = NEVER, .last_early_frame = NEVER, .confirmed_frame = NEVER};

int divided_up(int value, int by) {
    return value >= 0 ? (value + by - 1) / by : -(-value / by);
}

void begin_frame() {
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const int width = ws_disp_w(), margin = ws_nw_configured_offset(), height = display.height;
    const int count = std::min(divided_up(width + 2 * margin, COLUMN), MOST_COLUMNS);
    grid.open = true;
    grid.frame = s_frame_count;
    grid.width = width;
    grid.margin = margin;
    grid.origin = count == MOST_COLUMNS ? (width - MOST_COLUMNS * COLUMN) / 2 : -margin;
    grid.band = std::max(divided_up(height, MOST_BANDS), 1);
    grid.bands = std::max(divided_up(height, grid.band), 0);
    grid.rectangles = 0;
    grid.left = INT32_MAX;
    grid.right = INT32_MIN;
    grid.columns.assign(size_t(std::max(count, 0)), 0);
}

// A column is covered from half of its width on, a band where its middle row is.
void add(const PixelRect& box) {
    constexpr int HALF = COLUMN / 2;
    const int x0 = box.x0 - grid.origin + HALF - 1, x1 = box.x1 + 1 - grid.origin + HALF - 1;
    const int count = int(grid.columns.size()), middle = grid.band / 2;
    const int first = std::clamp(x0 >= 0 ? x0 / COLUMN : 0, 0, count);
    const int end = std::clamp(x1 >= 0 ? x1 / COLUMN : 0, 0, count);
    const int top = std::clamp(divided_up(box.y0 - middle, grid.band), 0, grid.bands);
    const int bottom = std::clamp(divided_up(box.y1 + 1 - middle, grid.band), 0, grid.bands);
    const uint32_t mask = uint32_t((uint64_t(1) << std::max(bottom, top)) - (uint64_t(1) << top));
    for (int i = first; i < end; ++i) {
        grid.columns[size_t(i)] |= mask;
    }
    grid.rectangles++;
    grid.left = std::min(grid.left, box.x0);
    grid.right = std::max(grid.right, box.x1 + 1);
}

struct Share {
    uint32_t covered = 0, cells = 0;

    void add(uint32_t column, uint32_t of) {
        covered += uint32_t(__builtin_popcount(column & of));
        cells += uint32_t(__builtin_popcount(of));
    }
    uint32_t percent(uint32_t of_nothing) const {
        return cells ? covered * 100 / cells : of_nothing;
    }
};

// What the grid's margins have of the bands that go right across the screen.
void look_beside_screen(int first, int end) {
    const int count = int(grid.columns.size());
    uint32_t full = 0;  // bands
    for (int band = 0; band < grid.bands; ++band) {
        const auto covered = std::count_if(grid.columns.begin() + first, grid.columns.begin() + end,
                                           [band](uint32_t column) { return column >> band & 1; });
        full |= uint32_t(covered * 100 >= int64_t(ENOUGH) * (end - first)) << band;
    }
    Share left, right;
    for (int i = 0; i < count; ++i) {
        if (i < first || i >= end) {
            (i < first ? left : right).add(grid.columns[size_t(i)], full);
        }
    }
    findings.left_percent = left.percent(100);
    findings.right_percent = right.percent(100);
    // A grid that is too narrow for the picture says nothing about its ends.
    const int outer_left = -grid.margin, outer_right = grid.width + grid.margin;
    const bool short_left = grid.origin > outer_left && grid.left > outer_left;
    const bool short_right = grid.origin + count * COLUMN < outer_right && grid.right < outer_right;
    findings.ends_early =
        left.covered < left.cells || right.covered < right.cells || short_left || short_right;
}

void evaluate() {
    grid.open = false;
    g_backdrop_frame = grid.frame;
    if (grid.rectangles == 0 || grid.margin <= 0 || grid.width <= 0 || grid.bands <= 0) {
        return;
    }
    const int count = int(grid.columns.size());
    const int first = std::clamp((3 - grid.origin) / COLUMN, 0, count);
    const int end = std::clamp((grid.width - grid.origin + 3) / COLUMN, first, count);
    const uint32_t all = uint32_t((uint64_t(1) << grid.bands) - 1);
    Share screen;
    for (int i = first; i < end; ++i) {
        screen.add(grid.columns[size_t(i)], all);
    }
    findings.frame = grid.frame;
    findings.rectangles = grid.rectangles;
    findings.left = grid.left;
    findings.right = grid.right;
    findings.margin = grid.margin;
    findings.screen_percent = screen.percent(0);
    findings.covers_screen = findings.screen_percent >= ENOUGH;
    findings.left_percent = findings.right_percent = 0;
    findings.ends_early = false;
    findings.evaluations++;
    if (findings.covers_screen) {
        look_beside_screen(first, end);
    }
    if (findings.ends_early) {
        findings.early_frames++;
        if (grid.frame - findings.last_early_frame < LATELY) {
            findings.confirmed_frame = grid.frame;
        }
        findings.last_early_frame = grid.frame;
    }
}

}  // namespace

void backdrop_watch(const DrawCommand& command, bool counts) {
    if (grid.frame != s_frame_count) {
        if (grid.frame != NEVER && s_frame_count < grid.frame) {  // a state was loaded
            findings = {.frame = NEVER, .last_early_frame = NEVER, .confirmed_frame = NEVER};
        } else if (grid.open) {
            evaluate();
        }
        begin_frame();
    }
    if (command.shape != DRAW_RECTANGLE) {
        if (grid.open && grid.rectangles > 0) {
            evaluate();
        }
    } else if (grid.open && counts && command.has(DRAW_TEXTURED) && !command.bounds.empty()) {
        add(command.bounds);
    }
}

int backdrop_ends_early() {
    return findings.frame == findings.confirmed_frame &&
           s_frame_count - findings.confirmed_frame < LATELY;
}

BackdropFindings backdrop_findings() {
    return findings;
}
