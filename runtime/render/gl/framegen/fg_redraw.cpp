#include "render/gl/framegen/fg_redraw.h"

#include <cmath>

#include "render/gl/framegen/fg_capture.h"
#include "render/gl/framegen/fg_state.h"
#include "render/gl/framegen/fg_warp.h"
#include "render/gl/gl_wide.h"
#include "render/hw_batch.h"
#include "render/hw_depth.h"
#include "render/hw_vram.h"
#include "textures/texture_packs.h"

namespace {

constexpr float FARTHEST_SIGN = 24;  // that signs on the screen move from frame to frame

// While it lives, drawing leaves no trace in what the renderer knows about VRAM.
class DrawingBeside {
  public:
    DrawingBeside()
        : hw_(hw), drawing_(hw_drawing), observer_(hw_draw_observer), scene_(hw_depth_set_aside()) {
        hw_draw_observer = nullptr;
        hw.target_count = 1;
        hw.marks_scene = false;
        hw.tells_packs = false;
        gpu_hd_textures_suppress_dumps(1);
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
        hw_depth_go_on(scene_);
        gpu_hd_textures_suppress_dumps(0);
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
    HwDepthScene scene_;
};

void fill(const DrawCommand& rectangle, const FgDisplay& display) {
    const PixelRect area = rectangle.bounds.within(display.part);
    if (!area.empty()) {
        hw_batch_flush();
        gl_clear_wide_surface(GL_GENERATED_SURFACE, area.moved(display.margin - display.part.x0, 0),
                              uint16_t(rectangle.vertices[0].color));
    }
}

// Vertices that the console would cut to whole pixels are cut here, too: among frames where they
// are, pictures with smoother edges would flicker.
void place(DrawVertex& vertex, double x, double y, bool precise, bool in_space) {
    const double half = in_space ? 0 : 0.5;
    vertex.x = int32_t(std::floor(x + half));
    vertex.y = int32_t(std::floor(y + half));
    if (precise) {
        vertex.precise_x = int32_t(std::lround(x * 65536));
        vertex.precise_y = int32_t(std::lround(y * 65536));
    }
}

// `first` is the command's first triangle.
void move(DrawCommand& command, const FgPrimList& prims, int first, const FgPlaces& places,
          const FgDisplay& display) {
    const bool precise = command.has(DRAW_PRECISE);
    const auto place_corner = [&](int i, size_t at) {
        const FgPrim& prim = prims[at / 3];
        const size_t k = at % 3;
        place(command.vertices[i], double(places.x[at] + prim.cut_x[k]) + display.part.x0,
              double(places.y[at] + prim.cut_y[k]) + display.part.y0, precise,
              prim.sources[k] != 0);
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
    }
    command.measure();
}

// ---- Over a warped picture ------------------------------------------------------------------

// Which of the frame's commands are drawn again. Of each view, everything before its first corner
// that moves with the camera lies behind the world.
class Overlay {
  public:
    Overlay(const FgPlan& plan, double phase)
        : plan_(plan), phase_(phase), prims_(fg_slot(plan.newer).prims), signs_(fg_warped_signs()) {
        places_.take(prims_);
        fg_hud_lerp(prims_, fg_slot(plan.older).prims, 1 - phase, FARTHEST_SIGN, places_);
    }

    // Places its corners; false: it is not drawn.
    bool takes(const FgCommand& command) {
        if (command.prim == FgCommand::NONE) {
            return false;
        }
        const size_t first = size_t(command.prim);
        if (signs_[first]) {
            return true;
        }
        const int view = view_of(first);
        if (!(seen_ >> view & 1)) {
            for (size_t i = 3 * first; i < 3 * first + 3; ++i) {
                seen_ |= uint32_t(plan_.placements[i].state == FG_CAMERA) << view;
            }
            return false;
        }
        if (!command.drawing.has(DRAW_TEXTURED) || command.drawing.shape != DRAW_POLYGON) {
            return false;
        }
        bool taken = true;
        size_t triangle = first;
        command.drawing.for_each_triangle(
            [&](const int(&)[3]) { taken = taken && place_thing(triangle++); });
        return taken;
    }

    const FgPlaces& places() const { return places_; }

  private:
    int view_of(size_t triangle) const {
        constexpr int NO_VIEW = FG_MOST_VIEWS;
        for (size_t i = 3 * triangle; i < 3 * triangle + 3; ++i) {
            if (plan_.placements[i].view >= 0) {
                return plan_.placements[i].view;
            }
        }
        return NO_VIEW;
    }

    bool place_thing(size_t triangle) {
        const FgPrim& prim = prims_[triangle];
        if (!fg_is_moving_thing(plan_, prim, 3 * triangle) || !fg_is_small_thing(prim)) {
            return false;
        }
        for (size_t k = 0; k < 3; ++k) {
            const size_t corner = 3 * triangle + k;
            const float* now = prim.view[k];
            double there[3];
            fg_place_on_thing(prim, k, plan_.placements[corner], phase_, there);
            if (now[2] < 1 || there[2] < 1) {
                return false;
            }
            const float distance = prim.distance[k];
            places_.x[corner] =
                prim.x[k] + distance * (float(there[0] / there[2]) - now[0] / now[2]);
            places_.y[corner] =
                prim.y[k] + distance * (float(there[1] / there[2]) - now[1] / now[2]);
        }
        return true;
    }

    const FgPlan& plan_;
    const double phase_;
    const FgPrimList& prims_;
    const std::vector<bool>& signs_;
    FgPlaces places_;
    uint32_t seen_ = 0;  // views
};

}  // namespace

bool fg_redraw(FgPlan& plan, double phase, FgEdgeGaps& gaps) {
    const FgPair pair = fg_pair(plan);
    const FgSlot &slot = fg_slot(pair.drawn), &other = fg_slot(pair.other);
    const double time = plan.backwards ? 1 - phase : phase;
    static FgPlaces places;
    fg_cam_place(slot.prims, fg.status.fit, plan.placements, time, places, &gaps);
    fg_hud_lerp(slot.prims, other.prims, 1 - time, FARTHEST_SIGN, places);

    const DrawingBeside beside;
    // The newer frame lies below, for the sake of pixels that nobody drew. Clearing the picture
    // first would take them away; without them it is what makes room.
    bool fills = !slot.pasted, drawn = false, cleared = false;
    for (const FgCommand& command : slot.commands) {
        const FgDrawState& state = slot.states[size_t(command.state)];
        if (command.fills) {
            if (fills) {
                cleared |= !drawn;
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
            move(drawing, slot.prims, command.prim, places, slot.display);
        }
        hw_draw(drawing);
        fills = drawn = true;
    }
    return cleared;
}

void fg_redraw_over_warp(const FgPlan& plan, double phase) {
    const FgSlot& slot = fg_slot(plan.newer);
    Overlay overlay(plan, phase);
    const DrawingBeside beside;
    for (const FgCommand& command : slot.commands) {
        if (overlay.takes(command)) {
            beside.use(slot.states[size_t(command.state)], slot.display);
            DrawCommand drawing = command.drawing;
            move(drawing, slot.prims, command.prim, overlay.places(), slot.display);
            hw_draw(drawing);
        }
    }
}
