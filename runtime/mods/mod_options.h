// Features and options of installed mods, changed from the in-game menu. Results are 1 and 0 unless
// said otherwise. Emulation thread only.
#pragma once

#include <stdint.h>

#include "mods/hooks.h"  // psx_mod_option_value
#include "support/c_linkage.h"

PSX_C_BEGIN

// Whether an option change reaches the running game, and whether a match allows it.
int psx_mod_option_live_capable(const char* package, const char* feature);
int psx_mod_option_live_host_only(const char* package, const char* feature);

int psx_mod_feature_enable(const char* package, const char* feature, int enable);
int psx_mod_feature_set_option(const char* package, const char* feature, const char* option,
                               const char* value);
const char* psx_mod_refusal(void);  // of the last change; "": it holds, though perhaps unsaved

// 1 applied, 0 not applied, -1 refused during a match.
int psx_mod_set_option_live(const char* package, const char* feature, const char* option,
                            const char* value);
int psx_mod_save_selection(void);

// The running plugin has switched vsync off; the launcher tells the player which one.
void mod_runtime_note_vsync_forced_off(void);

PSX_C_END
