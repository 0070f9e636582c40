// A compiled-in plugin may register one netplay profile: what a match with this game's mods needs
// and allows. Without one nothing is demanded and nothing is forbidden. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// Owned by the plugin, valid for the rest of the process. Texts that are null are absent.
typedef struct PSXModNetplayProfile {
    const char* package_id;
    const char* version;  // must be the same on all sides
    int32_t rollback_supported;
    int32_t savestates_supported;
    int32_t fast_boot;     // start-up skips the BIOS intro for a match
    uint32_t aspect_mask;  // bit 0 4:3, bit 1 16:9, bit 2 21:9; 0: no choice
    const char* renderer_plugin;
    uint32_t (*state_digest)(void);
    int32_t requires_texture_banks;
    const char* settings_package;
    const char* settings_feature;
    const char* settings_option;
    const char* settings_option_value;
    const char* loading_package;
    const char* loading_feature;
    const char* loading_plugin;
} PSXModNetplayProfile;

PSX_C_BEGIN

const PSXModNetplayProfile* psx_mod_netplay_profile(void);  // null: none registered
int psx_mod_netplay_is_active(void);                        // a match with mods runs
uint32_t psx_mod_netplay_aspect(void);                      // 0 4:3, 1 16:9, 2 21:9
int psx_mod_netplay_rollback_supported(void);
int psx_mod_netplay_savestates_supported(void);
int psx_mod_netplay_requires_texture_banks(void);
int psx_mod_netplay_renderer_allowed(int renderer);  // 0 software, 1 OpenGL, 2 Vulkan

// The profile's own digest of the game state, part of what peers compare.
int psx_mod_netplay_has_state_digest(void);
uint32_t psx_mod_netplay_state_digest(void);

PSX_C_END
