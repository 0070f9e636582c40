// What the program has in place of a BIOS until there is generated code; no_game_units.cpp stands
// for the game. Enough for the launcher, whose first-run set-up makes both from the player's disc
// and builds the program again. Without a BIOS no guest code ever runs.
#include "guest/bios_backends.h"
#include "guest/disc_read_fast_path.h"

const PsxBiosBackend* const psx_bios_builtin_registry[] = {nullptr};
const uint32_t psx_bios_builtin_registry_count = 0;

void psx_lle_OpenBIOS_func_1FC03A78(CPUState*) {}
