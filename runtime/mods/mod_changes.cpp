#include "mods/mod_changes.h"

#include "enhance/wide_tags.h"

ModChanges g_mod_changes;

void mod_changes_reset() {
    g_mod_changes = {};
    g_settings_sources.mods = {};
    settings_compute();
    psx_mod_set_gte_sxy_tracking(0);
}
