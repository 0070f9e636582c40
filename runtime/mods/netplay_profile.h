// A compiled-in plugin may register one netplay profile: what a match with this game's mods needs
// and allows. Without one nothing is demanded and nothing is forbidden. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// Owned by the plugin, valid for the rest of the process. Texts that are null are absent; of the
// settings' first two and last two, and of the loading texts, all are given or none, and never both
// settings and loading.
typedef struct PSXModNetplayProfile {
    const char* package_id;  // also the id of the plugin that must be registered
    const char* version;     // must be the same on all sides; at most 63 characters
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

// For plugins, once: 0 for a record that contradicts itself, or when there is another.
int psx_mod_register_netplay_profile(const PSXModNetplayProfile* profile);

const PSXModNetplayProfile* psx_mod_netplay_profile(void);  // null: none registered
const char* psx_mod_netplay_version(const char* fallback);

// ---- The match ----

void psx_mod_netplay_set_active(int active);
int psx_mod_netplay_is_active(void);              // a match with mods runs
int psx_mod_netplay_set_aspect(uint32_t aspect);  // 0 when the profile does not offer it
uint32_t psx_mod_netplay_aspect(void);            // 0 4:3, 1 16:9, 2 21:9

int psx_mod_netplay_loading_feature(const char* package, const char* feature);
void psx_mod_netplay_set_loading(int on);
int psx_mod_netplay_loading(void);

// What peers compare: the id of the session, and a digest of everything that the profile says with
// the options of the match. Both texts are 64 hexadecimal digits or empty; `identity` has 65 bytes.
uint32_t psx_mod_netplay_session_id(uint32_t seed);
int psx_mod_netplay_set_options_identity(const char* options);
int psx_mod_netplay_content_identity(const char* plan, char* identity);

// ---- What the profile allows ----

int psx_mod_netplay_rollback_supported(void);
int psx_mod_netplay_savestates_supported(void);
int psx_mod_netplay_requires_texture_banks(void);
int psx_mod_netplay_renderer_allowed(int renderer);  // 0 software, 1 OpenGL, 2 Vulkan

// The profile's own digest of the game state, part of what peers compare.
int psx_mod_netplay_has_state_digest(void);
uint32_t psx_mod_netplay_state_digest(void);

PSX_C_END
