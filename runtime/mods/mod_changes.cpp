#include "mods/mod_changes.h"

#include "enhance/wide_tags.h"
#include "enhance/widescreen_sites.h"

ModChanges g_mod_changes;

void mod_changes_reset() {
    g_mod_changes = {};
    g_settings_sources.mods = {};
    settings_compute();
    psx_mod_set_gte_sxy_tracking(0);
    psx_mod_set_native_wide_nclip_zero_sites(nullptr, nullptr, 0);
    psx_mod_set_native_wide_nclip_sites(nullptr, nullptr, 0);
}
