// What happened to exact values lately, for the debug server: kept while it runs. Emulation thread
// only.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

// A word that the game stored, with what stood beside its register before and beside it afterwards.
struct PgxpStoreRecord {
    uint32_t frame, pc, address, value;
    uint8_t opcode, reg;  // 41 SH, 43 SW, 58 SWC2
    uint8_t source_live;
    uint16_t source_flags, target_flags;  // PgxpFlags
    int32_t x_q16, y_q16;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using PgxpStoreRing = RecordRing<PgxpStoreRecord, 0x40000>;
const PgxpStoreRing* pgxp_store_ring();  // null: exact values were never on

// A word that a texture in perspective wanted the depth of, in vain.
enum PgxpMissReason : uint8_t {
    PGXP_UNTRACKED = 1,
    PGXP_OTHER_WORD,
    PGXP_HALF_KNOWN,
    PGXP_NO_DEPTH
};
struct PgxpWordMiss {
    uint32_t address, packet, shadow;  // the word in the packet, and the one that was remembered
    uint8_t flags, live;
    PgxpMissReason reason;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using PgxpWordMissRing = RecordRing<PgxpWordMiss, 0x2000>;
extern PgxpWordMissRing pgxp_word_misses;

// A triangle as the GPU got it.
struct PgxpTriangleRecord {
    uint32_t frame, source;
    uint8_t opcode, in_pass;
    struct {
        uint8_t word_index, precise;
        uint16_t z;
        int16_t x, y;
        uint32_t word;
        int32_t x_q16, y_q16;
    } vertices[3];

    void list_fields(uint64_t number, JsonObject& to) const;
};
using PgxpTriangleRing = RecordRing<PgxpTriangleRecord, 0x10000>;
extern PgxpTriangleRing pgxp_triangles;

// The value beside a word or a register. False where there can be none.
enum class PgxpSpace { MEMORY, REGISTERS, GTE };
struct PgxpShadow {
    bool live;
    uint32_t value;
    uint16_t flags, z;
    int32_t x_q16, y_q16;
};
bool pgxp_debug_shadow(PgxpSpace space, uint32_t key, PgxpShadow* shadow);
