// What the launcher knows about each console: its buttons, its medium, the panels of its pages.
// Constant tables; any thread.
#pragma once

#include <cstdint>
#include <span>

struct LauncherButton {
    const char* name;
    int id;
};

// A way in which a console's pad can work, with its own number of buttons.
struct LauncherPadMode {
    int id;
    const char* label;
    int button_count;
};

enum LauncherSaveKind { LAUNCHER_SAVE_NONE = 0, LAUNCHER_SAVE_BATTERY, LAUNCHER_SAVE_CARDS };

struct LauncherSystemProfile {
    const char* id;
    const char* display_name;
    const char* medium;
    std::span<const LauncherButton> buttons;
    int max_players;
    bool disc_system;     // its media are discs, which the host's check judges
    bool verified_media;  // it plays nothing else
    bool fixed_sample_rate;
    bool ws_cells_offered;
    bool pak_ports_from_host;
    LauncherSaveKind save_kind;
    int memcard_slots;
    int binding_slots;     // keys that a button can have
    uint32_t hotkey_mask;  // the hotkeys of its page, by their places

    // Pictures under assets/img; null: none of its own.
    const char* pad_picture;
    const char* pad_analog_picture;
    const char* pad_digital_picture;
    const char* brand_picture;
    const char* wordmark_picture;

    std::span<const LauncherPadMode> pad_modes;  // empty: 1 "Analog" and 2 "D-Pad"
    std::span<const char* const> screen_kinds;   // empty: the usual four
    std::span<const char* const> renderer_names;

    // Names in the panel registry, in drawing order.
    std::span<const char* const> dashboard_panels;
    std::span<const char* const> settings_panels;
    std::span<const char* const> controller_panels;

    std::span<const char* const> disc_patterns;
    const char* picker_label;
};

// Ids of kPsxPadButtons in the order in which players think of them: the left hand's, the right
// one's, then the rest. "Map all" asks in it, and the table of bindings is filled by it, column by
// column.
inline constexpr int kPsxGamepadBindOrder[24] = {0,  1,  2,  3,  16, 17, 18, 19, 6,  5,  7,  4,
                                                 20, 21, 22, 23, 8,  9,  10, 11, 14, 15, 12, 13};

extern const LauncherSystemProfile kSystemProfilePsx;
extern const LauncherSystemProfile kSystemProfileSnes;

// By the console's name, in either case; null for an unknown one.
const LauncherSystemProfile* launcher_profile_by_system_name(const char* name);
