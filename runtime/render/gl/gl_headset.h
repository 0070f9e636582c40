// Hands the published pair of pictures (render/gl/gl_eyes.h) to a headset, with what mods let stand
// in the room. The layer that talks to a headset is not part of this program (enhance/openxr.h); it
// would call this for each eye at the end of its frames. Emulation thread only.
#pragma once

#include "enhance/openxr.h"
#include "render/gl/gl_functions.h"

// `target` is the headset's image for the eye. Surfaces may be null. False when there is no
// picture, or the driver refuses.
bool gl_headset_copy_eye(const OpenXrStats& headset, const OpenXrSurface* const (&surfaces)[2],
                         int eye, GLuint target, int width, int height);

// The eye whose picture the window shows meanwhile, as PSX_VR_DESKTOP_MIRROR wishes (may be null);
// -1: both, side by side.
int gl_headset_mirrored_eye(const char* wish);
