// The geometry coprocessor, and the exact positions that travel beside its results.
#include "core/cpu/gte.h"

#include <cstdlib>

#include "core/cpu/gte_precision.h"
#include "core/cpu/pgxp.h"
#include "debug/commands/command.h"
#include "debug/hooks.h"
#include "enhance/widescreen.h"
#include "gpu/precise_vertices.h"
#include "gpu/projection_switches.h"

namespace {

void handle_gte_state(const char*, Reply& reply) {
    if (!debug_cpu_ptr) {
        return reply.fail("no cpu");
    }
    reply.add({{"gte_exec", gte_get_exec_count()},
               {"gte_ctrl", words(debug_cpu_ptr->gte_ctrl, 32)},
               {"gte_data", words(debug_cpu_ptr->gte_data, 32)}});
}

// ---- Rings of single commands: gte_state and the parity trace tell what they would ----

void handle_gte_ring_dump(const char*, Reply& reply) {
    reply.add({{"total", 0}, {"emitted", 0}, {"entries", list({})}});
}

void handle_gte_intpl_dump(const char* request, Reply& reply) {
    reply.add({{"total", 0},
               {"emitted", 0},
               {"offset", std::max(json_get_int(request, "offset", 0), 0)},
               {"entries", list({})}});
}

void handle_gte_frame_stats(const char*, Reply& reply) {
    reply.add({{"emitted", 0}, {"frames", list({})}});
}

void handle_gte_latch_dump(const char*, Reply& reply) {
    reply.add({{"latch_total", 0}, {"emitted", 0}, {"entries", list({})}});
}

// ---- Exact positions ----

void add_precision(Reply& reply) {
    const PgxpOptions options = pgxp_options();
    reply.add({{"enabled", int(pgxp_enabled() != 0)},
               {"cpu_mode", options.cpu_mode},
               {"tolerance", fixed(options.tolerance, 3)},
               {"position_fallback", options.position_fallback},
               {"preserve_projection", options.preserve_projection},
               {"culling", pgxp_culling()}});
}

void handle_pgxp(const char* request, Reply& reply) {
    const auto geometry = json_get_switch(request, "geometry");
    if (geometry) {
        gte_geometry_correction_set(*geometry);
    }
    if (const auto texture = json_get_switch(request, "texture"); texture || geometry) {
        gpu_texture_correction_set(texture.value_or(gpu_texture_correction_enabled() != 0));
    }
    PgxpOptions options = pgxp_options();
    const auto choose = [request](const char* name, int& option) {
        option = json_get_switch(request, name).value_or(option != 0);
    };
    choose("cpu_mode", options.cpu_mode);
    choose("position_fallback", options.position_fallback);
    choose("preserve_projection", options.preserve_projection);
    choose("culling", options.culling);
    if (const auto pixels = json_get_str(request, "tolerance", 16)) {
        options.tolerance = std::strtof(pixels->c_str(), nullptr);
    }
    pgxp_set_options(&options);
    add_precision(reply);
    const PgxpStats stats = pgxp_get_stats();
    reply.add(
        {{"suppress", options.suppressed},
         {"active", g_pgxp_active},
         {"produced", stats.produced},
         {"stored", stats.stored},
         {"lookups", stats.lookups},
         {"by_word", stats.by_word},
         {"by_position", stats.by_position},
         {"plain", stats.plain},
         {"mismatches", stats.mismatches},
         {"rejected", stats.rejected},
         {"depth_buffer", 0},
         {"depth_tris", 0},
         {"depth_clears", 0},
         {"seam_tris", 0},
         {"depth_clear_reasons",
          object({{"config", 0}, {"area", 0}, {"fill", 0}, {"threshold", 0}, {"present", 0}})}});
}

void handle_geom_correction(const char*, Reply& reply) {
    Reply precision;
    add_precision(precision);
    const PreciseDrawStats& drawn = precise_draw_stats;
    const PgxpStats stats = pgxp_get_stats();
    reply.add(
        {{"geometry_correction", gte_geometry_correction_enabled()},
         {"texture_correction", gpu_texture_correction_enabled()},
         {"geometry_vertex_hits", drawn.vertices},
         {"perspective_triangles", drawn.straightened},
         {"texcorr", object({{"attempts", drawn.straightened + drawn.no_source + drawn.no_depth},
                             {"armed", drawn.straightened},
                             {"no_correction", 0},
                             {"no_source", drawn.no_source},
                             {"no_depth", drawn.no_depth}})},
         {"lookups", stats.lookups},
         {"miss_unrecorded", stats.plain - stats.rejected},
         {"miss_ambiguous", stats.rejected},
         {"pgxp", json(precision.as_object())}});
}

void handle_pgxp_tri_ring(const char*, Reply& reply) {
    reply.add({{"total", 0}, {"count", 0}, {"tris", list({})}});
}

void handle_pgxp_store_ring(const char*, Reply& reply) {
    reply.fail("pgxp store ring not allocated (engine never armed)");
}

void handle_pgxp_shadow(const char*, Reply& reply) {
    reply.add({{"slots", list({})}});
}

void handle_pgxp_miss_ring(const char*, Reply& reply) {
    reply.add({{"total", 0}, {"entries", list({})}});
}

void handle_nclip_stats(const char*, Reply& reply) {
    reply.add({{"enabled", gpu_ws_precise_nclip_enabled()},
               {"exact", 0},
               {"hits", 0},
               {"fallbacks", 0},
               {"disagreements", 0},
               {"funcs", list({})},
               {"sites", list({})}});
}

constexpr Command ROWS[] = {
    {"gte_state", "", handle_gte_state},
    {"gte_ring_dump", "count newest frame offset render", handle_gte_ring_dump},
    {"gte_intpl_dump", "count newest frame offset", handle_gte_intpl_dump},
    {"gte_frame_stats", "frames", handle_gte_frame_stats},
    {"gte_latch_dump", "count", handle_gte_latch_dump},
    {"pgxp", "geometry texture cpu_mode position_fallback preserve_projection culling tolerance",
     handle_pgxp},
    {"geom_correction", "", handle_geom_correction},
    {"pgxp_tri_ring", "frame pass x0 y0 x1 y1 count", handle_pgxp_tri_ring},
    {"pgxp_store_ring", "addr_lo addr_hi pc frame count", handle_pgxp_store_ring},
    {"pgxp_shadow", "space addr index count", handle_pgxp_shadow},
    {"pgxp_miss_ring", "count", handle_pgxp_miss_ring},
    {"nclip_stats", "reset exact", handle_nclip_stats},
};

}  // namespace

const CommandFamily geometry_commands = ROWS;
