// Two traces of the Start button, for comparing an offline run with a netplay run. "Bisect" logs
// the button at every stage between the host's device and the serial port; "consumer" only logs
// what the game receives. Off unless their PSX_START_ variable is "1". Emulation thread only.
#pragma once

#include <stdint.h>

int psx_start_bisect_enabled(void);

// Return 1 if a step of netplay sessions is disabled for the comparison: updating the gamepads
// while the session waits for other players, and sampling the pad while rollback waits at its
// newest frame (the "tip"). The last two are only for a netplay library.
int psx_start_bisect_no_gc_update_in_admit(void);
int psx_start_bisect_no_tiphold_capture(void);
int psx_start_bisect_no_catchup(void);
int psx_start_bisect_no_replay_produce(void);

int psx_start_bisect_spin_log(void);  // 1: also log while the session waits for other players

// Logs the state of Start at each stage. 1: pressed, 0: not pressed, negative: not sampled. `path`
// names the caller. `tip_hold` is 1 while rollback waits at its newest frame. `latch` is 0 then,
// and for samples that are sent to the other players.
void psx_start_bisect_log(const char* path, uint32_t frame, int device, int captured, int debounced,
                          int serial_port, int latch, int tip_hold, int resimulating);

int psx_start_consumer_enabled(void);
// Numbers the frames of the trace: returns 1, 2, 3 and so on, or 0 while the trace is off.
uint32_t psx_start_consumer_offline_frame(void);
// Logs the state of Start in a pad slot, once per frame and whenever it changes. `buttons` are
// active low.
void psx_start_consumer_note(int slot, uint32_t frame, uint16_t buttons);
