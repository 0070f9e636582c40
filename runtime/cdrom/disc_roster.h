// The discs of a game that comes on several, and changing them while the game runs. Start-up fills
// the roster; the menus and the debug server change discs. Emulation thread only.
#pragma once

// Replaces the roster by up to eight image paths; `selected` is the mounted one, counted from 1.
// Null paths and those of 1024 characters or more are left out, and the later ones move up.
void cdrom_disc_roster_set(const char* const* paths, int count, int selected);

int cdrom_disc_roster_count(void);
const char* cdrom_disc_roster_path(int disc);  // counted from 1; null outside the roster
int cdrom_disc_selected(void);                 // 0 for none

// Opens the lid, swaps the disc, and lets the lid close two seconds of guest time later. False when
// there is no such disc (nothing changes) or its image does not open (the drive is then empty).
bool cdrom_disc_select(int disc);

// Opens and closes the lid on the same disc.
void debug_force_cd_reinsert(void);
