// Everything that the mods of this session change about console and host, in one record. What mods
// call writes here, whoever is meant reads it, and a session begins with mod_changes_reset()
// (frontend/mod_settings.h). A new thing that mods may change is a member with its neutral value.
// Changes of the program's settings stand in g_settings_sources.mods (settings/settings.h).
// Emulation thread only.
#pragma once

#include <stdint.h>

#include <array>
#include <optional>
#include <string>

#include "input/card_files.h"
#include "input/psx_keybinds.h"
#include "settings/settings.h"
#include "support/c_linkage.h"

// What a controller policy decides from. It returns 1 for an analog pad and 2 for a digital one.
typedef struct PsxModPolicyInput {
    uint32_t struct_size;  // 48
    uint32_t player;       // 1 or 2
    uint32_t player_index;
    uint32_t default_mode;  // 1 analog, 2 digital
    uint32_t mode_hint;     // the same
    uint32_t stick_moved;
    uint32_t dpad_held;
    uint32_t buttons;
    uint32_t left_x, left_y, right_x, right_y;
} PsxModPolicyInput;

typedef uint32_t (*PsxModControllerPolicy)(const PsxModPolicyInput* state);

// Decides for one pad whether the game sees an analog or a digital one.
struct PsxModPadPolicy {
    PsxModControllerPolicy decide = nullptr;
    uint32_t initial_mode = 0;  // 1 analog, 2 digital
    bool configurable = false;  // the game may reconfigure the pad
};

// Rumble on the player's gamepad that the game did not ask for. It counts for a few frames.
struct PsxModRumble {
    bool pending = false;
    uint32_t small_motor = 0;  // 0 or 1
    uint32_t large_motor = 0;  // 0 to 255
    uint64_t frame = 0;        // of the request
};

// How far players may rewind: states that are kept, and the frames between two.
struct PsxModRewind {
    int depth = 50, interval = 15;
};

// Precision geometry, beside what the settings ask for.
struct PsxModPrecision {
    bool wanted = false, cpu_mode = false, culling = false;
};

struct ModChanges {
    // Picture.
    bool adaptive_aspect = false;                      // the display aspect follows the window ...
    TessaruneV4::AspectRatio widest_aspect = {16, 9};  // ... up to this; 0:0: no limit
    std::string bezel_artwork;
    std::optional<bool> auto_ui_proportional;  // parts of the interface; none: as game.toml says
    uint32_t internal_resolution_lines = 0;    // 0: none asked for
    PsxModPrecision precision;
    void (*texture_bank_resolver)(uint32_t bank, int* width, int* height) = nullptr;

    // Scenes that the game shows; null: nobody says.
    int (*world_scene)(void) = nullptr;
    int (*native_scene)(void) = nullptr;
    int (*retained_scene)(void) = nullptr;
    bool native_wide_projection_correction = false;
    bool adaptive_backdrop_preload = false;

    // Backgrounds of tiles (enhance/tile_columns.h).
    uint32_t tile_arena = 0, tile_arena_size = 0;  // a mod's own sprites in guest memory; 0: none
    bool tile_layers_follow = false;               // layers scroll with others
    bool tile_refills = false;                     // the whole ring is filled once a frame

    std::optional<PsxModRewind> rewind;

    // What the game forbids, for example at its title screen.
    bool rewind_blocked = false;
    bool savestates_blocked = false;

    bool audio_sync = false;

    // Frames.
    int native_vblank_fps = -1;  // 0: no limit; -1: the console's
    int frame_interpolation_blend = 0;
    int frame_interpolation_source = 0;

    // Discs. -1: as the console, or as the settings say.
    int disc_speed = -1;         // divisor
    int instant_rate = -1;       // sectors for each frame
    int load_acceleration = -1;  // factor; 0: no limit
    int load_release_frames = 6;

    // Pads; players count from 0.
    uint32_t direct_shortcuts = 0;  // bit for each shortcut that needs no Back button
    PsxModPadPolicy pad_policy[2];
    PsxModRumble rumble[2];
    std::optional<std::array<int, KEYBIND_ACTIONS>> keys[KEYBIND_PLAYERS];

    // Memory cards whose files hold more than a card; both or none.
    MemcardDecoder card_decoder = nullptr;
    MemcardEncoder card_encoder = nullptr;
};

extern ModChanges g_mod_changes;

// ---- Requests -----------------------------------------------------------------------------------

// What the program's own plugins want of look, sound, rewind and resolution, as players chose it.
// All but the rewind goes into the mods' settings (g_settings_sources.mods), in their numbers; -1
// keeps the player's own. Start-up applies what stands there after plugin activation.
PSX_C_BEGIN

void psx_host_enh_request_crt(int screen_kind, int scanlines, int strength);  // percent
void psx_host_enh_request_image(int smoothing, int texture_filter, int fmv_filter);
void psx_host_enh_request_audio(void);
void psx_host_enh_request_rewind(int depth, int interval);  // frames
void psx_host_enh_request_resolution(int code);             // 0: as it is configured

// What applies a changed request while the game runs; the second one returns 0 when it failed.
void psx_host_enh_set_live_applier(void (*apply)(void));
void psx_host_enh_set_resolution_applier(int (*apply)(void));
int psx_host_enh_apply_live(void);  // 1: somebody applied it
int psx_host_enh_apply_resolution_live(void);

// Internal resolution in lines that a plugin asks for; 0: none.
int psx_mod_internal_resolution_request(void);

PSX_C_END
