// Where a headset's eyes are, as render passes want to know it. Headsets count metres with y up and
// the view along -z; the console counts the game's units with y down and the view along z. Pure
// functions; any thread.
#pragma once

#include <stdint.h>

#include "core/cpu/render_pose.h"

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
