// Writes what is in the window to files, where somebody has asked for it
// (frontend/picture/present_telemetry.h). For measurements, PSX_PRESENT_SHOT_BURST makes one
// request take that many pictures in a row, and with PSX_PRESENT_SHOT_GENERATED a single one waits
// for a picture that lies between two frames of the game. Private to render/gl.
#pragma once

struct GlSurface;

// The window is about to be shown. `generated`: with a picture between two frames.
void gl_take_screenshots(const GlSurface& window, bool generated);
