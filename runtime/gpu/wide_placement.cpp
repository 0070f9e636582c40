#include "gpu/wide_placement.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "enhance/wide_tags.h"
#include "enhance/widescreen.h"
#include "gpu/backdrop_detector.h"
#include "gpu/gpu_ports.h"
#include "gpu/gpu_registers.h"
#include "gpu/renderer_table.h"
#include "gpu/ui_prepass.h"

namespace {

struct Screen {
    int x, width, height;  // of one player's half, where that is shown alone

    int right() const { return x + width; }
    int middle() const { return x + width / 2; }
};

Screen screen() {
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    return {ws_disp_x(), ws_disp_w(), display.height > 0 ? display.height : 240};
}

// Halves go away from zero.
int divided(int64_t value, int64_t divisor) {
    const int64_t half = divisor / 2;
    return int((value + (value < 0 ? -half : half)) / divisor);
}

template <typename Change>
void for_each_vertex(DrawCommand& command, Change&& change) {
    for (int i = 0; i < command.corners; ++i) {
        change(command.vertices[i]);
    }
    command.measure();
}

// ---- A picture that is stretched when it is shown -----------------------------------------------

// Squeezed around the point that its group is held by, a part looks as on the console.
void squeeze(DrawCommand& command, const WidePlacement& wide, const UiPart& part) {
    const int mul = wide.squash_denominator, div = wide.squash_numerator;
    const double narrow = mul * 4.0 / 3 / div;
    const double size = wide.proportional && narrow < 1 ? std::sqrt(narrow) : 1;
    for_each_vertex(command, [&](DrawVertex& vertex) {
        const int dx = vertex.x - part.anchor_x, dy = vertex.y - part.anchor_y;
        if (size == 1) {
            vertex.x = part.anchor_x + divided(int64_t(dx) * mul, div);
        } else {
            vertex.x = part.anchor_x + int(std::lround(size * dx * mul / div));
            vertex.y = part.anchor_y + int(std::lround(size * dy));
        }
    });
    if (command.shape == DRAW_RECTANGLE) {
        command.vertices[1].x = std::max(command.vertices[1].x, command.vertices[0].x + 1);
        command.vertices[1].y = std::max(command.vertices[1].y, command.vertices[0].y + 1);
        command.measure();
    }
}

// ---- A picture that has margins -----------------------------------------------------------------

void shift(DrawCommand& command, int columns) {
    if (columns) {
        command.move(columns, 0);
    }
}

// A fade or a panel over the whole screen, or a bar from one side of it to the other. A bar may lie
// outside of the screen, so it only grows where the drawing area keeps it from the rest of VRAM.
bool covers(const DrawCommand& command, const Screen& on) {
    const bool rectangle = command.shape == DRAW_RECTANGLE;
    const PixelRect& box = command.bounds;
    const bool all_columns = box.x0 <= on.x && box.x1 + rectangle >= on.right();
    const bool all_rows = box.y0 <= 0 && box.y1 + rectangle >= on.height;
    const bool framed = int(gpu.draw_area_right) - int(gpu.draw_area_left) < on.width;
    return all_columns && (all_rows || (rectangle && framed));
}

bool is_upright_backdrop(const DrawCommand& command, const Screen& on) {
    constexpr int NEAR = 24, LOWEST = 63;
    const PixelRect& box = command.bounds;
    if (box.x0 > on.x + NEAR || box.x1 < on.right() - NEAR || box.y1 - box.y0 <= LOWEST) {
        return false;
    }
    return std::all_of(command.vertices, command.vertices + command.corners,
                       [&box](const DrawVertex& v) {
                           return (v.x <= box.x0 + NEAR || v.x >= box.x1 - NEAR) &&
                                  (v.y <= box.y0 + NEAR || v.y >= box.y1 - NEAR);
                       });
}

void stretch(DrawCommand& command, const Screen& on, int margin) {
    const int centre = on.middle();
    for_each_vertex(command, [&](DrawVertex& vertex) {
        vertex.x = centre + divided(int64_t(vertex.x - centre) * (on.width + 2 * margin), on.width);
    });
}

int side_of(const DrawCommand& command, const Screen& on) {
    const int third = 3 * (command.bounds.x0 + command.bounds.x1 - 2 * on.x);
    return third < 2 * on.width ? -1 : third > 4 * on.width ? 1 : 0;
}

// A bar grows into the margins where it touches the screen's edge, as far as they can be seen.
void extend(DrawCommand& command, const Screen& on, const WidePlacement& wide) {
    const int left = wide.margin + std::max(wide.shift, 0),
              right = wide.margin - std::min(wide.shift, 0);
    for_each_vertex(command, [&](DrawVertex& vertex) {
        vertex.x += vertex.x <= on.x ? -left : vertex.x >= on.right() ? right : 0;
    });
}

void enlarge(DrawCommand& command, const Screen& on, float scale) {
    const auto from = [scale](int middle, int place) {
        return middle + int(std::lround(float(place - middle) * scale));
    };
    for_each_vertex(command, [&](DrawVertex& vertex) {
        vertex.x = from(on.middle(), vertex.x);
        vertex.y = from(on.height / 2, vertex.y);
    });
}

// What a mod knows about the command. False: nothing.
bool spread_as_tagged(DrawCommand& command, const WidePlacement& wide, const Screen& on,
                      const uint32_t* words, int count) {
    const auto tag = [&](WideTag kind) { return wide_tag(kind, command.source, words, count); };
    if (const float* is_world = tag(WideTag::WORLD); is_world && *is_world != 0) {
        return true;
    }
    for (const WideTag kind : {WideTag::ROLE, WideTag::HUD, WideTag::HUD_PROJECTED}) {
        if (const float* side = tag(kind)) {
            shift(command, int(*side) * wide.margin - wide.shift);
            return true;
        }
    }
    if (tag(WideTag::BACKGROUND)) {
        stretch(command, on, wide.margin);
    } else if (tag(WideTag::SCREEN_MASK)) {
        extend(command, on, wide);
    } else if (const float* scale = tag(WideTag::RADIAL_MASK)) {
        enlarge(command, on, *scale);
    } else {
        return false;
    }
    return true;
}

void spread(DrawCommand& command, const WidePlacement& wide, const UiPart* part,
            const uint32_t* words, int count) {
    const Screen on = screen();
    if (spread_as_tagged(command, wide, on, words, count)) {
        return;
    }
    if (!command.has(DRAW_TEXTURED) && !command.has(DRAW_SHADED) && covers(command, on)) {
        extend(command, on, wide);
    } else if (part) {
        shift(command, part->side * wide.margin - wide.shift);
    } else if (command.corners == 4 && wide.stretches_backdrops &&
               is_upright_backdrop(command, on)) {
        stretch(command, on, wide.margin);
    } else if (wide.hud_corners) {
        shift(command, side_of(command, on) * wide.margin);
    }
}

// ---- What goes on beside the screen -------------------------------------------------------------

void repeat(const DrawCommand& command, int margin, int step) {
    const int left = int(gpu.draw_area_left), right = left + ws_disp_w();
    const PixelRect margins[] = {{left - margin, 0, left, 0}, {right, 0, right + margin, 0}};
    const DrawVertex first = command.vertices[0], last = command.vertices[1];
    const int from = (left - margin - last.x) / step - 1,
              to = (right + margin - first.x) / step + 1;
    for (int copy = from; copy <= to; ++copy) {
        for (const PixelRect& side : margins) {
            DrawCommand piece = command;
            DrawVertex(&v)[4] = piece.vertices;
            v[0].x = std::max(first.x + copy * step, side.x0);
            v[1].x = std::min(last.x + copy * step, side.x1);
            if (copy != 0 && v[0].x < v[1].x) {
                v[0].u = int16_t(first.u + v[0].x - first.x - copy * step);
                v[1].u = int16_t(v[0].u + v[1].x - v[0].x);
                piece.measure();
                gr_draw(piece);
            }
        }
    }
}

// The rectangle shows a picture that was drawn before, and reaches one side of the screen or both.
void feed_back(const DrawCommand& command, int margin) {
    constexpr int DIRECT = 2;
    const int left = int(gpu.draw_area_left), width = ws_disp_w(), right = left + width;
    const DrawVertex &first = command.vertices[0], &last = command.vertices[1];
    const int column = (command.texpage & 15) * 64 + first.u;
    const int row = (command.texpage >> 4 & 1) * 256 + first.v;
    const int buffer = gpu_find_display_buffer(column, width);
    if (command.texture_depth() != DIRECT || buffer < 0 ||
        int(gpu.draw_area_right) - left + 1 != width) {
        return;
    }
    const uint32_t color = first.color;
    const auto draw = [&](int from, int to) {
        gr_wide_feedback_rect(buffer, column + from - first.x, row, to, first.y, margin,
                              command.height(), int(color & 0xFF), int(color >> 8 & 0xFF),
                              int(color >> 16 & 0xFF), command.has(DRAW_RAW), command.blend);
    };
    if (first.x <= left && left < last.x) {
        draw(left - margin, left - margin);
    }
    if (first.x < right && right <= last.x) {
        draw(right, right);
    }
}

}  // namespace

void gpu_place_in_wide_picture(DrawCommand& command, const uint32_t* words, int count) {
    WidePlacement wide;
    if (g_backdrops_watched) {
        backdrop_watch(command, !wide_is_tagged(command.source));
    }
    if (command.shape == DRAW_POLYGON) {
        ws_note_polygon(command.bounds.x0, command.bounds.x1);
    }
    if (command.shape == DRAW_LINE || !gpu_ws_get_placement(&wide)) {
        return;
    }
    const UiPart* part = gpu_ws_find_ui_part(command.source, words, count);
    if (wide.margin > 0) {
        spread(command, wide, part, words, count);
        return;
    }
    if (wide.squash_numerator == wide.squash_denominator) {
        return;
    }
    if (const float* side = wide_tag(WideTag::HUD, command.source, words, count)) {
        const int width = ws_disp_w(), edge = int(*side + 1) * width / 2;
        squeeze(command, wide, {.anchor_x = edge, .anchor_y = 0, .side = int(*side), .group = 0});
    } else if (part) {
        squeeze(command, wide, *part);
    }
}

void gpu_continue_in_margins(const DrawCommand& command, const uint32_t* words, int count) {
    const int margin = ws_draw_area_margin();
    if (margin == 0 || command.shape != DRAW_RECTANGLE) {
        return;
    }
    if (const float* period = wide_tag(WideTag::REPEAT, command.source, words, count)) {
        repeat(command, margin, int(*period));
    }
    if (wide_tag(WideTag::FEEDBACK, command.source, words, count)) {
        feed_back(command, margin);
    }
}
