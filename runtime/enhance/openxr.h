// Stereo pictures in a headset. The program is built without the layer that talks to one, so no
// session ever runs: mods and the debug server find everything that they can ask for, at rest.
// What they hand over is checked all the same. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/cpu/render_pose.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

typedef struct OpenXrEyeView {
    float position_m[3], orientation_xyzw[4];
} OpenXrEyeView;

typedef struct OpenXrStats {
    uint32_t compiled, enabled, initialized, running, state, tracking, frame_open;
    int32_t result, last_failure_result;
    const char* last_failure;  // this and `stage` are literals or null
    uint64_t view_flags;
    const char* stage;
    uint64_t waits, submitted, empty, failures, predicted_time;
    uint64_t session_generation, submitted_session_generation;
    float ipd_m, origin_up_dot;
    uint32_t origin_inversion_streak, origin_ambiguous;
    double units_per_meter;
    uint64_t gl_version, min_gl_version, max_gl_version;
    int64_t swapchain_format;
    char runtime[128];
    OpenXrEyeView views[2];
    float fov_lrud[2][4];  // radians: left, right, up, down
    RenderPose poses[2];
    uint64_t submitted_pair_id, submitted_guest_cycle, submitted_predicted_time;
    uint32_t submitted_layer;
    uint64_t quad_submitted;
    double quad_distance_m, quad_width_m, quad_height_m;
    uint32_t submitted_source;
    uint64_t native_submitted, submitted_native_frame, losses;
    uint32_t submitted_surfaces;
    uint64_t surface_uploads, surface_failures;
} OpenXrStats;

// A picture of a mod's own that stands in the room.
typedef struct OpenXrSurface {
    uint32_t struct_size;  // sizeof(OpenXrSurface)
    uint32_t index;        // 0 or 1
    uint32_t width, height;
    uint32_t mode;  // 0: turned as it says; 1: towards the player
    float position_m[3], orientation_xyzw[4];
    float width_m, height_m;
    const void* pixels;  // rows of RGBA
} OpenXrSurface;

typedef struct OpenXrInput {  // [2]: the left hand's, the right hand's
    uint32_t struct_size;     // sizeof(OpenXrInput)
    uint32_t synthetic, focused, reserved;
    uint32_t active[2];
    float trigger[2], squeeze[2];
    uint64_t sequence;
    float stick[2][2];
    uint32_t trigger_active[2], squeeze_active[2], buttons[2], buttons_active[2];
} OpenXrInput;

typedef struct OpenXrHandPose {
    uint32_t active, flags;
    float position_m[3], orientation_xyzw[4];
} OpenXrHandPose;

typedef struct OpenXrHands {
    uint32_t struct_size;  // sizeof(OpenXrHands)
    uint32_t synthetic, focused, origin_valid;
    uint64_t generation;  // changes when the player faces another way
    uint64_t predicted_time;
    int32_t age_ms;  // -1: no hand is seen
    float origin_position_m[3], origin_orientation_xyzw[4];
    OpenXrHandPose poses[2][2];
    uint32_t reserved[8];
} OpenXrHands;

// ---- For mods ----

int psx_mod_openxr_enable(int on);  // 1 for off alone
void psx_mod_openxr_recenter(void);
int psx_mod_openxr_input(OpenXrInput* input);  // 0 for a record of another size
int psx_mod_openxr_hands(OpenXrHands* hands);
int psx_mod_openxr_surface(const OpenXrSurface* surface);

// Only with a session; each returns 0 without one.
int psx_mod_openxr_begin(uint32_t width, uint32_t height, double time);
int psx_mod_openxr_view(void);
int psx_mod_openxr_quad(double distance_m, double width_m, double height_m);
int psx_mod_openxr_native_surface(double distance_m, double width_m, double units_per_meter);
int psx_mod_openxr_end(int submit);

// ---- The layer ----

OpenXrStats* psx_openxr_stats(OpenXrStats* stats);
int psx_openxr_session_active(void);
void psx_openxr_shutdown(void);
void psx_openxr_input_snapshot(OpenXrInput* input);
int psx_openxr_surface_valid(const OpenXrSurface* surface);
const OpenXrSurface* psx_openxr_surface_get(uint32_t index);  // null: none stands there

PSX_C_END

// ---- Where its eyes are, for render passes ----
//
// Headsets count metres with y up and the view along -z; the console counts the game's units with y
// down and the view along z. Any thread.

typedef struct HeadsetPose {
    double orientation_xyzw[4];
    double position_m[3];
} HeadsetPose;

// The pose of an eye, seen from the reference pose, where the game's camera is. `fov` holds the
// angles of the edges from straight ahead, in radians: left, right, up, down. 0 for values that no
// headset gives.
int vr_pose_to_view(const HeadsetPose* reference, const HeadsetPose* eye, const double fov[4],
                    int width, int height, double units_per_meter, RenderPose* pose);

// Where `object` is, seen from another pose: rotation by rows, and the way in the game's units.
int vr_pose_to_transform(const HeadsetPose* object, const HeadsetPose* from, double units_per_meter,
                         double rotation[9], double translation[3]);
