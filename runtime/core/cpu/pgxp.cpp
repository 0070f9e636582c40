#include "core/cpu/pgxp.h"

int g_pgxp_active = 0;

PgxpSession psx_pgxp_session_arm(const PgxpSettings*) {
    return {};
}

void pgxp_mod_request(int, int, int) {}

void psx_pgxp_session_reset(void) {}

int pgxp_enabled(void) {
    return 0;
}

void pgxp_set_enabled(int) {}

int pgxp_projection_tracking(void) {
    return 0;
}

void pgxp_set_projection_tracking(int) {}

int pgxp_culling(void) {
    return 0;
}

void pgxp_suppress_begin(void) {}

void pgxp_suppress_end(void) {}

void pgxp_invalidate_all(void) {}

void pgxp_invalidate_word(uint32_t) {}

void psx_pgxp_load(CPUState*, uint32_t, uint32_t, uint32_t) {}

void psx_pgxp_store(CPUState*, uint32_t, uint32_t, uint32_t) {}

void psx_pgxp_alu(CPUState*, uint32_t, uint32_t, uint32_t, uint32_t) {}

void psx_pgxp_muldiv(CPUState*, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) {}

void psx_pgxp_cop2(CPUState*, uint32_t, uint32_t, uint32_t) {}

void pgxp_gte_reg_written(uint32_t, uint32_t) {}

void pgxp_gte_op_end(uint32_t) {}

void pgxp_gte_mvmva(const PgxpMvmva*) {}

void pgxp_gte_push_sxy(int32_t, int32_t, uint32_t, uint32_t) {}

void pgxp_store_gte_reg(uint32_t, uint32_t) {}

int pgxp_get_precise_vertex(uint32_t, uint32_t, int32_t x, int32_t y, int32_t* x_q16,
                            int32_t* y_q16, uint16_t* z) {
    *x_q16 = x * 65536;
    *y_q16 = y * 65536;
    *z = 0;
    return 0;
}

int pgxp_load_precise_word(uint32_t, uint32_t, int32_t*, int32_t*, uint16_t*) {
    return 0;
}

float pgxp_get_unclamped_depth(uint32_t, uint32_t) {
    return 0;
}

int pgxp_load_projection(uint32_t, uint32_t, PgxpProjection*) {
    return 0;
}
