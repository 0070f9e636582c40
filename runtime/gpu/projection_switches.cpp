#include "gpu/projection_switches.h"

#include "core/cpu/gte_precision.h"
#include "core/cpu/gte_watch.h"
#include "core/cpu/pgxp.h"
#include "core/time/frozen_time.h"
#include "enhance/widescreen.h"
#include "gpu/precise_vertices.h"
#include "mods/mod_changes.h"
#include "support/c_results.h"

namespace {

struct {
    bool render_projective = false;
    bool texture_correction = false;
} wanted;

// While a pass is drawn in space, exact values follow the game's vertices everywhere.
struct {
    bool open = false;
    bool was_on = false;
    int cpu_mode = 0;
} projective;

void set_cpu_mode(int on) {
    PgxpOptions options = pgxp_options();
    options.cpu_mode = on;
    pgxp_set_options(&options);
}

void follow_projections() {
    const bool wide = g_mod_changes.native_wide_projection_correction;
    pgxp_set_projection_tracking(wide || wanted.render_projective);
    gte_watch(GTE_WATCH_PROJECTIONS, wide);
}

}  // namespace

void gpu_pgxp_rederive_enable() {
    gte_follow_culling();
    gte_record_places(wanted.texture_correction || gte_geometry_correction_enabled());
    pgxp_set_enabled(wanted.texture_correction || gte_geometry_correction_enabled() ||
                     gpu_ws_wants_precise_nclip() ||
                     g_mod_changes.native_wide_projection_correction);
}

void psx_mod_set_render_projective(int on) {
    wanted.render_projective = on != 0;
    follow_projections();
}

int gpu_render_projective_begin() {
    if (!wanted.render_projective || projective.open) {
        return 1;
    }
    const bool was_on = pgxp_enabled() != 0;
    pgxp_set_enabled(1);
    if (!pgxp_enabled()) {
        return 0;
    }
    projective = {true, was_on, pgxp_options().cpu_mode};
    set_cpu_mode(1);
    gte_record_places(1);
    return 1;
}

void gpu_render_projective_end() {
    if (projective.open) {
        projective.open = false;
        set_cpu_mode(projective.cpu_mode);
        if (!projective.was_on) {
            pgxp_set_enabled(0);
        }
        gte_record_places(wanted.texture_correction || gte_geometry_correction_enabled());
    }
}

int gpu_render_projective_enabled() {
    return projective.open && wanted.render_projective && g_psx_render_pass_active;
}

void psx_mod_set_native_wide_projection_correction(int on) {
    g_mod_changes.native_wide_projection_correction = on != 0;
    precise_draw_stats.recovered = 0;
    follow_projections();
    gpu_pgxp_rederive_enable();
}
void psx_mod_set_native_wide_near_clip(int) {}

int gpu_ws_native_wide_projection_correction(uint64_t* recovered) {
    set_result(recovered, precise_draw_stats.recovered);
    return g_mod_changes.native_wide_projection_correction;
}

void gpu_texture_correction_set(int on) {
    wanted.texture_correction = on != 0;
    gpu_pgxp_rederive_enable();
}
int gpu_texture_correction_enabled() {
    return wanted.texture_correction;
}
