#include "core/cpu/gte_precision.h"

#include "core/cpu/gte_watch.h"
#include "enhance/widescreen.h"

uint32_t g_gte_watches;
int g_gte_replaying;

void gte_watch(uint32_t watch, int on) {
    g_gte_watches = on ? g_gte_watches | watch : g_gte_watches & ~watch;
}

int gte_replay_side_effects_begin(void) {
    if (g_gte_replaying) {
        return 0;
    }
    g_gte_replaying = 1;
    pgxp_suppress_begin();
    return 1;
}

void gte_replay_side_effects_end(void) {
    if (g_gte_replaying) {
        pgxp_suppress_end();
        g_gte_replaying = 0;
    }
}

void gte_geometry_correction_set(int) {}

void gte_precision_tracking_set(int on) {
    pgxp_set_enabled(on);
}

void gte_precision_timeline_invalidate(void) {}

int gte_precision_load_word(uint32_t address, uint32_t word, int32_t* x_q16, int32_t* y_q16,
                            uint16_t* z) {
    return pgxp_load_precise_word(address, word, x_q16, y_q16, z);
}

void gte_watched_command_begin(CPUState*, uint32_t command) {
    const uint32_t code = command & 0x3F;
    if (!g_gte_replaying && (code == 0x01 || code == 0x30)) {
        psx_ws_note_gte_project(code == 0x30 ? 3 : 1);
    }
}

int32_t gte_watched_clip(CPUState*, int32_t mac0) {
    return mac0;
}

void gte_watched_product(const PgxpMvmva* product) {
    if (!g_gte_replaying) {
        pgxp_gte_mvmva(product);
    }
}

void gte_watched_command_end(CPUState*, uint32_t command) {
    pgxp_gte_op_end(command & 0x3F);
}
