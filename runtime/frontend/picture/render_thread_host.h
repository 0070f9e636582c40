// Starts the OpenGL renderer's own thread with the first frame, where the settings ask for it, and
// tells it about every frame. Emulation thread only.
#pragma once

void follow_render_thread();  // at the end of every frontend step
