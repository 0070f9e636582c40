// Tells the player, on the screen and in the log, which mods are not as they were chosen.
#pragma once

void tell_mod_problems(void);
