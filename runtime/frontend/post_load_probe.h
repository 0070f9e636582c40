// Watches the frames after a loaded state and logs what the machine does, to find out why a game
// stands still after a load. PSX_POST_LOAD_PROBE=1 turns it on. Emulation thread only.
#pragma once

void arm_post_load_probe();  // a state was loaded
void run_post_load_probe();  // at the end of every frontend step
