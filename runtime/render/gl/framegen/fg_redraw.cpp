#include "render/gl/framegen/fg_redraw.h"

#include <cmath>

#include "render/gl/framegen/fg_capture.h"
#include "render/gl/framegen/fg_state.h"
#include "render/gl/gl_wide.h"
#include "render/hw_batch.h"
#include "render/hw_vram.h"

namespace {

constexpr float FARTHEST_SIGN = 24;  // that signs on the screen move from frame to frame

// While it lives, drawing leaves no trace in what the renderer knows about VRAM.
class DrawingBeside {
  public:
    DrawingBeside() : hw_(hw), drawing_(hw_drawing), observer_(hw_draw_observer) {
        hw_draw_observer = nullptr;
        hw.target_count = 1;
        hw.marks_scene = false;
        // What textures are read from is on the card since the frame was drawn.
        hw.unpacked.clear();
        hw.unread.clear();
        hw.unmasked.clear();
    }
    ~DrawingBeside() {
        hw_batch_flush();
        hw = hw_;
        hw_drawing = drawing_;
        hw_draw_observer = observer_;
    }
    DrawingBeside(const DrawingBeside&) = delete;

    // The frame's first column is that of the surface.
    static void use(const FgDrawState& state, const FgDisplay& display) {
        const int offset = display.margin - display.part.x0;
        HwTarget target = {GL_GENERATED_SURFACE, offset, display.width(),
                           state.drawing.area.moved(offset, 0)};
        if (display.wide && state.wide.surface) {
            target.offset_x = state.wide.offset_x;
            target.clip = state.wide.clip;
        }
        if (target != hw.targets[0]) {
            hw_batch_flush();
            hw.targets[0] = target;
        }
        hw_drawing = state.drawing;
        hw_drawing.area = EVERYTHING;  // the target clips
    }

  private:
    static constexpr PixelRect EVERYTHING = {-4096, -4096, 4096, 4096};

    HwState hw_;
    HwDrawState drawing_;
    const HwDrawObserver* observer_;
};

void fill(const DrawCommand& rectangle, const FgDisplay& display) {
    const PixelRect area = rectangle.bounds.within(display.part);
    if (!area.empty()) {
        hw_batch_flush();
        gl_clear_wide_surface(GL_GENERATED_SURFACE, area.moved(display.margin - display.part.x0, 0),
                              uint16_t(rectangle.vertices[0].color));
    }
}

void place(DrawVertex& vertex, double x, double y, bool* between_pixels) {
    vertex.x = int32_t(std::floor(x + 0.5));
    vertex.y = int32_t(std::floor(y + 0.5));
    vertex.precise_x = int32_t(std::lround(x * 65536));
    vertex.precise_y = int32_t(std::lround(y * 65536));
    *between_pixels |= x != vertex.x || y != vertex.y;
}

// `first` is the command's first triangle.
void move(DrawCommand& command, int first, const FgPlaces& places, const FgDisplay& display) {
    bool between_pixels = false;
    const auto place_corner = [&](int i, size_t at) {
        place(command.vertices[i], double(places.x[at]) + display.part.x0,
              double(places.y[at]) + display.part.y0, &between_pixels);
    };
    size_t at = 3 * size_t(first);
    if (command.shape == DRAW_RECTANGLE) {
        place_corner(0, at);
        place_corner(1, at + 5);  // the last corner of its second triangle
    } else {
        command.for_each_triangle([&](const int(&corners)[3]) {
            for (const int i : corners) {
                place_corner(i, at++);
            }
        });
        command.flags |= between_pixels ? DRAW_PRECISE : 0;
    }
    command.measure();
}

}  // namespace

void fg_redraw(FgPlan& plan, double phase, const FgOverlay*, FgEdgeGaps& gaps) {
    const FgPair pair = fg_pair(plan);
    const FgSlot &slot = fg_slot(pair.drawn), &other = fg_slot(pair.other);
    const double time = plan.backwards ? 1 - phase : phase;
    static FgPlaces places;
    fg_cam_place(slot.prims, fg.status.fit, plan.placements, time, places, &gaps);
    fg_hud_lerp(slot.prims, other.prims, 1 - time, FARTHEST_SIGN, places);

    const DrawingBeside beside;
    // The newer frame lies below, for the sake of pixels that nobody drew. Clearing the picture
    // first would take them away; without them it is what makes room.
    bool fills = !slot.pasted;
    for (const FgCommand& command : slot.commands) {
        const FgDrawState& state = slot.states[size_t(command.state)];
        if (command.fills) {
            if (fills) {
                fill(command.drawing, slot.display);
            }
            continue;
        }
        if (!state.drawing.area.overlaps(slot.display.part)) {
            continue;
        }
        beside.use(state, slot.display);
        DrawCommand drawing = command.drawing;
        if (command.prim != FgCommand::NONE) {
            move(drawing, command.prim, places, slot.display);
        }
        hw_draw(drawing);
        fills = true;
    }
}
