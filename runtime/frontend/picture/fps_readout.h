// The frame rates in the window's title and over the picture, for players who want to see them.
// PSX_FPS_TELEMETRY turns them on from the start. Emulation thread only.
#pragma once

void toggle_fps_readout();  // and tells the player
void update_fps_readout();  // once a frame; shows new numbers every second
void restart_fps_readout();
