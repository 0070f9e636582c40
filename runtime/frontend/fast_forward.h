// Fast-forward by the player's hand: held down, or locked until it is switched off. Emulation
// thread only.
#pragma once

// How much faster than the console; below 0: as fast as the host can.
double manual_fast_forward_multiplier(void);

void toggle_fast_forward_lock();  // and tells the player

// `held`: the player holds key or buttons for it now. Says whether this frame is fast, and tells
// the player when that begins.
bool follow_fast_forward(bool held);
