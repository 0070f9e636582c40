#include "gpu/precise_vertices.h"

#include <algorithm>
#include <cstdlib>

#include "core/cpu/gte_origins.h"
#include "core/cpu/gte_precision.h"
#include "core/cpu/pgxp.h"
#include "gpu/gpu_registers.h"
#include "gpu/projection_switches.h"

PreciseDrawStats precise_draw_stats;

namespace {

constexpr uint16_t FARTHEST = 0xFFFF;  // what the guest counts; it may lie beyond

int32_t coordinate(uint32_t half) {
    return int32_t(half << 21) >> 21;
}

float depth_of(uint32_t address, uint32_t word, uint16_t z) {
    const float beyond = z == FARTHEST ? pgxp_get_unclamped_depth(address, word) : 0;
    return beyond > 0 ? beyond : z;
}

bool place_vertices(DrawCommand& command, const uint32_t* words) {
    int found = 0;
    bool in_space = true;
    for (int i = 0; i < command.corners; ++i) {
        DrawVertex& vertex = command.vertices[i];
        const uint32_t word = words[command.vertex_word(i)];
        const uint32_t address =
            command.source == GPU_NO_SOURCE ? PGXP_NO_ADDRESS : command.vertex_source(i);
        const int32_t x = coordinate(word), y = coordinate(word >> 16);
        uint16_t z;
        found += pgxp_get_precise_vertex(address, word, x, y, &vertex.precise_x, &vertex.precise_y,
                                         &z) != 0;
        vertex.precise_x += (vertex.x - x) * 65536;
        vertex.precise_y += (vertex.y - y) * 65536;
        vertex.depth = depth_of(address, word, z);
        in_space &= vertex.depth > 0;
    }
    precise_draw_stats.vertices += uint64_t(found);
    if (in_space) {
        command.flags |= DRAW_DEPTH;
    }
    return found != 0;
}

// 0: not known. Translated code moves screen points without their exact values, so that most are
// known by their place alone.
float find_depth(uint32_t address, uint32_t word) {
    int32_t x, y;
    uint16_t z;
    if (gte_precision_load_word(address, word, &x, &y, &z)) {
        return depth_of(address, word, z);
    }
    return pgxp_options().position_fallback && gte_geometry_correction_lookup(word, &x, &y, &z) ? z
                                                                                                : 0;
}

// The nearest vertex weighs 1.
bool weigh_vertices(DrawCommand& command, const uint32_t* words) {
    if (command.source == GPU_NO_SOURCE) {
        precise_draw_stats.no_source++;
        return false;
    }
    float nearest = 0;
    for (int i = 0; i < command.corners; ++i) {
        const float depth = find_depth(command.vertex_source(i), words[command.vertex_word(i)]);
        if (depth <= 0) {
            precise_draw_stats.no_depth++;
            return false;
        }
        command.vertices[i].weight = 1 / depth;
        nearest = std::max(nearest, command.vertices[i].weight);
    }
    for (DrawVertex& vertex : command.vertices) {
        vertex.weight /= nearest;
    }
    return true;
}

// Two vertices may have met at a point of the screen. Then the one counts that was projected by the
// same code as another corner, or else lies about as deep.
uint32_t nearer_origin(const uint32_t (&ids)[2], const GteOrigin& neighbour) {
    GteOrigin a, b;
    if (!gte_fg_source_read(ids[0], &a) || !gte_fg_source_read(ids[1], &b)) {
        return 0;
    }
    const bool a_belongs = a.site == neighbour.site, b_belongs = b.site == neighbour.site;
    if (a_belongs != b_belongs) {
        return a_belongs ? a.id : b.id;
    }
    return std::abs(b.z - neighbour.z) < std::abs(a.z - neighbour.z) ? b.id : a.id;
}

}  // namespace

void gpu_add_precision(DrawCommand& command, const uint32_t* words) {
    const bool in_space = gpu_render_projective_enabled();
    if ((in_space || gte_geometry_correction_enabled()) && place_vertices(command, words)) {
        command.flags |= DRAW_PRECISE;
        precise_draw_stats.triangles += command.corners == 4 ? 2 : 1;
    }
    if ((in_space || gpu_texture_correction_enabled()) && command.has(DRAW_TEXTURED) &&
        weigh_vertices(command, words)) {
        command.flags |= DRAW_PERSPECTIVE;
        precise_draw_stats.straightened += command.corners == 4 ? 2 : 1;
    }
}

bool gpu_add_origins(DrawCommand& command, const uint32_t* words) {
    uint32_t ids[4][2];
    int counts[4], certain = -1;
    for (int i = command.corners - 1; i >= 0; --i) {
        counts[i] = gte_fg_source_lookup(words[command.vertex_word(i)], ids[i]);
        command.vertices[i].origin = counts[i] == 1 ? ids[i][0] : 0;
        certain = counts[i] == 1 ? i : certain;
    }
    if (certain < 0) {
        return false;
    }
    command.flags |= DRAW_ORIGIN;
    bool all = true;
    for (int i = 0; i < command.corners; ++i) {
        GteOrigin neighbour;
        if (counts[i] == 2 && gte_fg_source_read(ids[certain][0], &neighbour)) {
            command.vertices[i].origin = nearer_origin(ids[i], neighbour);
        }
        all &= command.vertices[i].origin != 0;
    }
    return all;
}
