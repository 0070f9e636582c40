// Both ends of the way: vertices as the GTE projects them, and as the GPU asks for them. Between
// the two they travel with the words of the game (core/cpu/pgxp_operations.cpp).
#include <algorithm>
#include <cmath>

#include "core/cpu/gte_precision.h"
#include "core/cpu/pgxp_values.h"

namespace {

enum { SXY0 = 12, SXY1 = 13, SXY2 = 14, SXYP = 15 };

enum class Fit { GOOD, MISMATCH, TOO_FAR };

// How far the exact coordinate lies outside of the pixel that it may be in.
float error_of(int32_t exact, int32_t whole, bool loose) {
    const float distance = float(int64_t(exact) - int64_t(whole) * 65536) / 65536;
    return !loose ? std::abs(distance) : std::max({-distance, distance - 1, 0.0f});
}

Fit accept(int32_t x, int32_t y, int32_t whole_x, int32_t whole_y, uint32_t word, uint16_t flags) {
    const bool x_loose = flags & PGXP_X_LOOSE, y_loose = flags & PGXP_Y_LOOSE;
    const bool as_projected = flags & PGXP_UNCLAMPED && pgxp.preserve_projection;
    if (!as_projected && !(pgxp_agrees(x, whole_x, x_loose, word & 0xFFFF) &&
                           pgxp_agrees(y, whole_y, y_loose, word >> 16))) {
        return Fit::MISMATCH;
    }
    const bool near = pgxp.tolerance < 0 || (error_of(x, whole_x, x_loose) <= pgxp.tolerance &&
                                             error_of(y, whole_y, y_loose) <= pgxp.tolerance);
    return near ? Fit::GOOD : Fit::TOO_FAR;
}

// The GPU reads 11 bits of a coordinate; the game may have left others above them.
int32_t unwrap(int32_t exact, int32_t drawn, uint16_t half) {
    const int32_t whole = int16_t(half);
    const bool has_more = (half >> 11) != 0 && (half >> 11) != 31;
    const bool is_cut = drawn == int32_t(uint32_t(half) << 21) >> 21 && drawn != whole;
    return has_more && is_cut ? exact + int32_t(uint32_t(drawn - whole) << 16) : exact;
}

bool is_whole(const PgxpValue& value, uint32_t word) {
    return pgxp_is_live(value) && value.value == word &&
           (value.flags & PGXP_BOTH_VALID) == PGXP_BOTH_VALID;
}

}  // namespace

// --- From the GTE ---

void pgxp_gte_push_sxy(int32_t x, int32_t y, uint32_t depth, uint32_t word) {
    if (!g_pgxp_active) {
        return;
    }
    pgxp.stats.produced++;
    PgxpValue* sxy = pgxp.gte_data;
    sxy[SXY0] = sxy[SXY1];
    sxy[SXY1] = sxy[SXY2];
    sxy[SXY2] = {x,
                 y,
                 uint16_t(depth),
                 uint16_t(PGXP_BOTH_VALID | (depth ? PGXP_Z_VALID : 0)),
                 word,
                 pgxp.generation,
                 {}};
    sxy[SXYP] = sxy[SXY2];
}

void pgxp_gte_mark_unclamped(float depth) {
    PgxpValue& point = pgxp.gte_data[SXY2];
    point.flags |= PGXP_UNCLAMPED;
    point.projection.w = depth;
    pgxp.gte_data[SXYP] = point;
}

void pgxp_gte_set_projection(const PgxpProjection* projection) {
    if (g_pgxp_active && pgxp.projection_tracking) {
        PgxpValue& point = pgxp.gte_data[SXY2];
        point.projection = *projection;
        point.flags |= PGXP_HAS_PROJECTION;
        pgxp.gte_data[SXYP] = point;
    }
}

int pgxp_project_precise(const PgxpSums* sums, double* x, double* y) {
    constexpr int64_t ONE = 4096, LARGEST = int64_t(1) << 43, SATURATED = 0x10000000;
    const auto [mac1, mac2, depth] = sums->mac;
    if (sums->shift != 12 || sums->spread[1] <= 0 || depth < ONE) {
        return 0;
    }
    const bool exact = mac1 >> 12 == sums->ir1 && mac2 >> 12 == sums->ir2 && depth < SATURATED;
    if (!exact) {
        const auto fits = [](int64_t sum) { return sum >= -LARGEST && sum < LARGEST; };
        const auto cut = [](int64_t sum) {
            return std::clamp<int64_t>(sum >> 12, -0x8000, 0x7FFF);
        };
        if (!pgxp.preserve_projection || !fits(mac1) || !fits(mac2) || !fits(depth) ||
            cut(mac1) != sums->ir1 || cut(mac2) != sums->ir2) {
            return 0;
        }
    }
    if (std::min<int64_t>(depth >> 12, 0xFFFF) != sums->sz || sums->distance >= 2 * (depth >> 12)) {
        return 0;
    }
    const auto place = [&](double offset, int64_t mac) {
        const double at = double(sums->distance) * 65536 / double(depth) * double(mac) + offset;
        return std::floor(std::clamp(at, -0x1p28, 0x1p28 - 1));
    };
    const double spread = double(sums->spread[0]) / sums->spread[1];
    *x = place(0, int64_t(double(mac1) * spread)) + sums->ofx;
    *y = place(sums->ofy, mac2);
    return exact ? 1 : 2;
}

int pgxp_ppp_accept(int32_t x, int32_t y, uint32_t word) {
    const bool accepted = pgxp_agrees(x, int16_t(word), false, word & 0xFFFF) &&
                          pgxp_agrees(y, int16_t(word >> 16), false, word >> 16);
    (accepted ? pgxp.stats.exact_projections : pgxp.stats.refused_projections)++;
    return accepted;
}

int pgxp_get_gte_sxy_checked(int number, uint32_t word, int32_t* x, int32_t* y) {
    const PgxpValue& point = pgxp.gte_data[SXY0 + number];
    if (!is_whole(point, word)) {
        return 0;
    }
    *x = point.x;
    *y = point.y;
    return 1;
}

int pgxp_get_gte_projection(int number, uint32_t word, PgxpProjection* projection) {
    const PgxpValue& point = pgxp.gte_data[SXY0 + number];
    if (!is_whole(point, word) || !(point.flags & PGXP_HAS_PROJECTION)) {
        return 0;
    }
    *projection = point.projection;
    return 1;
}

int pgxp_gte_nclip_precise(const uint32_t points[3], int64_t* area) {
    int64_t x[3], y[3];
    for (int i = 0; i < 3; ++i) {
        const PgxpValue& point = pgxp.gte_data[SXY0 + i];
        const uint32_t word = points[i];
        if (!is_whole(point, word) || accept(point.x, point.y, int16_t(word), int16_t(word >> 16),
                                             word, point.flags) != Fit::GOOD) {
            return 0;
        }
        x[i] = point.x;
        y[i] = point.y;
    }
    *area = (y[2] - y[0]) * (x[1] - x[0]) + (x[0] - x[2]) * (y[1] - y[0]);
    pgxp.stats.exact_clips++;
    return 1;
}

void pgxp_store_gte_reg(uint32_t address, uint32_t reg) {
    PgxpValue* slot = g_pgxp_active ? pgxp_slot_to_change(address) : nullptr;
    if (slot && pgxp_is_live(pgxp.gte_data[reg & 31])) {
        pgxp.stats.stored++;
        *slot = pgxp.gte_data[reg & 31];
    }
}

// --- To the GPU ---

int pgxp_get_precise_vertex(uint32_t address, uint32_t word, int32_t x, int32_t y, int32_t* x_q16,
                            int32_t* y_q16, uint16_t* z) {
    PgxpStats& stats = pgxp.stats;
    stats.lookups++;
    *x_q16 = x * 65536;
    *y_q16 = y * 65536;
    *z = 0;
    int source = 0;
    PgxpValue found = {};
    const PgxpValue* slot =
        address != PGXP_NO_ADDRESS && pgxp.enabled ? pgxp_slot(address) : nullptr;
    if (slot && is_whole(*slot, word)) {
        found = *slot;
        found.z = found.flags & PGXP_Z_VALID ? found.z : 0;
        source = 2;
    } else {
        stats.mismatches += slot && pgxp_is_live(*slot) && (slot->flags & PGXP_BOTH_VALID);
        if (pgxp.position_fallback &&
            gte_geometry_correction_lookup(word, &found.x, &found.y, &found.z)) {
            source = 1;
        }
    }
    if (source == 0) {
        stats.plain++;
        return 0;
    }
    found.x = unwrap(found.x, x, uint16_t(word));
    found.y = unwrap(found.y, y, uint16_t(word >> 16));
    switch (accept(found.x, found.y, x, y, word, found.flags)) {
        case Fit::GOOD:
            (source == 2 ? stats.by_word : stats.by_position)++;
            *x_q16 = found.x;
            *y_q16 = found.y;
            *z = found.z;
            return source;
        case Fit::TOO_FAR:
            *z = found.z;
            [[fallthrough]];
        default:
            stats.plain++;
            stats.rejected++;
            return 0;
    }
}

int pgxp_load_precise_word(uint32_t address, uint32_t word, int32_t* x, int32_t* y, uint16_t* z) {
    const PgxpValue* slot = pgxp.enabled ? pgxp_slot(address) : nullptr;
    if (!slot || !is_whole(*slot, word)) {
        return 0;
    }
    *x = slot->x;
    *y = slot->y;
    *z = slot->flags & PGXP_Z_VALID ? slot->z : 0;
    return *z != 0;
}

float pgxp_get_unclamped_depth(uint32_t address, uint32_t word) {
    constexpr uint16_t wanted = PGXP_Z_VALID | PGXP_UNCLAMPED;
    const PgxpValue* slot =
        g_pgxp_active && pgxp.preserve_projection ? pgxp_slot(address) : nullptr;
    return slot && pgxp_is_live(*slot) && slot->value == word && (slot->flags & wanted) == wanted
               ? slot->projection.w
               : 0;
}

int pgxp_load_projection(uint32_t address, uint32_t word, PgxpProjection* out) {
    const PgxpValue* slot = pgxp.enabled && pgxp.projection_tracking ? pgxp_slot(address) : nullptr;
    if (!slot || !is_whole(*slot, word) || !(slot->flags & PGXP_HAS_PROJECTION)) {
        return 0;
    }
    *out = slot->projection;
    return 1;
}
