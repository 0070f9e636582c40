// How settings write down a shortcut on a gamepad: 0 is none, 1 to 26 a button, 100 to 111 half an
// axis, each held together with Back; from 1000 on a mask of buttons that are held together.
#pragma once

#include <cstdint>

enum {
    SHORTCUT_BUTTONS = 1,      // + SDL's button
    SHORTCUT_HALF_AXES = 100,  // + twice SDL's axis, and 1 for its upper half
    SHORTCUT_CHORDS = 1000     // + a bit for each of SDL's buttons
};

// A single button is a chord with Back: whichever way it was written, this is what must be held.
constexpr int32_t shortcut_chord(int32_t code) {
    constexpr int32_t BACK = 1 << 4;
    return code >= SHORTCUT_BUTTONS && code < SHORTCUT_HALF_AXES
               ? SHORTCUT_CHORDS + (1 << (code - SHORTCUT_BUTTONS) | BACK)
               : code;
}

constexpr bool is_shortcut_code(int32_t code) {
    constexpr int BUTTONS = 26, HALF_AXES = 12, BUTTONS_OF_CHORDS = 21;
    return code == 0 || (code >= SHORTCUT_BUTTONS && code < SHORTCUT_BUTTONS + BUTTONS) ||
           (code >= SHORTCUT_HALF_AXES && code < SHORTCUT_HALF_AXES + HALF_AXES) ||
           (code > SHORTCUT_CHORDS && code < SHORTCUT_CHORDS + (1 << BUTTONS_OF_CHORDS));
}
