// The exact values that stand beside guest words: in registers, in memory and in the GTE. A value
// says which word it belongs to, and in which generation it was written; it counts only while both
// still hold. So nothing has to be cleared when words change behind its back. Private to
// core/cpu/pgxp_*.cpp and the GTE's precision; emulation thread only.
#pragma once

#include <cstdint>

#include "core/cpu/pgxp.h"
#include "core/cpu/table_undo.h"

enum PgxpFlags : uint16_t {
    PGXP_X_VALID = 0x01,
    PGXP_Y_VALID = 0x02,
    PGXP_Z_VALID = 0x04,
    PGXP_HAS_PROJECTION = 0x08,
    PGXP_X_LOOSE = 0x10,  // near the word's half, not within its pixel
    PGXP_Y_LOOSE = 0x20,
    PGXP_UNCLAMPED = 0x40  // beyond what the console can count; only good as a whole
};
constexpr uint16_t PGXP_BOTH_VALID = PGXP_X_VALID | PGXP_Y_VALID;

struct PgxpValue {
    int32_t x, y;  // of the word's low and high half, 16.16
    uint16_t z;    // depth; 0: none
    uint16_t flags;
    uint32_t value;  // the word
    uint32_t generation;
    PgxpProjection projection;  // `w` also holds a depth beyond 16 bits
};

enum { PGXP_HI = 32, PGXP_LO = 33, PGXP_REGISTERS = 34 };

struct PgxpState {
    uint32_t generation = 1;
    bool enabled = false;
    bool cpu_mode = false;  // also through sums and shifts
    bool projection_tracking = false;
    bool preserve_projection = false;
    bool position_fallback = true;
    bool culling = false;
    float tolerance = 0.5f;  // pixels; negative: any distance
    int suppressed = 0;
    bool invalidation_waits = false;
    PgxpValue registers[PGXP_REGISTERS];
    PgxpValue gte_data[32];
    PgxpStats stats;
};
extern PgxpState pgxp;

inline bool pgxp_is_live(const PgxpValue& value) {
    return value.generation == pgxp.generation;
}

inline PgxpValue pgxp_unknown(uint32_t word) {
    return {0, 0, 0, 0, word, pgxp.generation, {}};
}

// The value beside an aligned word; null where memory has none.
PgxpValue* pgxp_slot(uint32_t address);

// The same for whoever changes it: render passes get the old one back.
extern TableUndo<PgxpValue> pgxp_undo;
inline PgxpValue* pgxp_slot_to_change(uint32_t address) {
    PgxpValue* slot = pgxp_slot(address);
    if (slot) {
        pgxp_undo.keep(slot);
    }
    return slot;
}

// Around a render pass: what it changes here, switches too, is as before afterwards.
void pgxp_pass_begin();
void pgxp_pass_roll_back();

// Brings a live value up to date with the word that is there now: halves that changed lose it.
void pgxp_follow_word(PgxpValue& value, uint32_t word);

// Whether an exact coordinate belongs to the whole one that the console works with.
bool pgxp_agrees(int32_t exact, int32_t whole, bool loose, uint32_t half);
