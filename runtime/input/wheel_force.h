// Force feedback of steering wheels, for games that drive a JogCon. Emulation thread only.
#pragma once

#include <cstdint>

struct JogconHaptic;
struct SDL_Joystick;

// The player's setting.
void psx_jogcon_ffb_set_player_enabled(int on);
int psx_jogcon_ffb_player_enabled(void);

// False when the wheel has neither of the two effects.
bool psx_jogcon_haptic_open(JogconHaptic* haptic, SDL_Joystick* joystick);
void psx_jogcon_haptic_close(JogconHaptic* haptic);

// Forces from -32767 to 32767; the sign is the direction.
void psx_jogcon_haptic_play(JogconHaptic* haptic, int16_t constant, int16_t spring,
                            uint32_t milliseconds);
void psx_jogcon_haptic_stop(JogconHaptic* haptic);
