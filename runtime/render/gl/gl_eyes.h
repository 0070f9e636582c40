// Pictures for two eyes, or for the two players of a match: drawn one after the other by render
// passes, published together, and shown side by side instead of the game's own picture while they
// are fresh. Two pairs take turns, so that one can be shown while the next is made. Emulation
// thread only, but for what the presenter calls.
#pragma once

#include <cstdint>

#include "enhance/openxr.h"
#include "gpu/pixel_rect.h"
#include "render/gl/gl_functions.h"
#include "render/gl/gl_state.h"

enum EyesShown : uint32_t { EYES_OFF, EYES_STEREO, EYES_LOCAL };

// ---- The pair being drawn ----

bool gl_eye_capture(int eye, const PixelRect& area);  // what stands there now

// ---- Showing them ----

// The published pair in place of a display of this size; null when that is to be shown itself. The
// emulation thread asks, the thread that presents draws.
struct GlEyePair;
const GlEyePair* gl_eyes_for(int width, int height);
bool gl_eyes_are_players();  // each half is a whole 4:3 picture
// Draws them into a window of this size, and returns where. `lines` are the television's.
PixelRect gl_eyes_draw(const GlEyePair* pair, int width, int height, int lines);

// ---- Reports ----

struct GlEyesDiag {
    uint64_t pair_id, guest_cycle, presents;
    uint32_t valid, staged_mask, mode;
    int32_t width, height;
};
GlEyesDiag gl_renderer_stereo_diag();

// The next pairs also go to PNG files in the folder; none when it is null or the count is not
// positive. At most 100, and as many records are kept.
void gl_renderer_stereo_dump_arm(const char* folder, int count);
struct GlEyesRecord {
    uint64_t pair_id, guest_cycle;
    uint32_t width, height;
    int32_t views[2][3];
};
int gl_renderer_stereo_capture_records(GlEyesRecord* records, int most);

void gl_eyes_reset();
void gl_eyes_end();  // the context is about to go

// ---- For a headset ----

// Hands it the published pair, with what mods let stand in the room. The layer that talks to a
// headset is not part of this program (enhance/openxr.h); it would call this for each eye at the
// end of its frames. `target` is the headset's image for the eye; surfaces may be null. False when
// there is no picture, or the driver refuses.
bool gl_headset_copy_eye(const OpenXrStats& headset, const OpenXrSurface* const (&surfaces)[2],
                         int eye, GLuint target, int width, int height);

// The eye whose picture the window shows meanwhile, as PSX_VR_DESKTOP_MIRROR wishes (may be null);
// -1: both, side by side.
int gl_headset_mirrored_eye(const char* wish);
