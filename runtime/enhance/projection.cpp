#include "enhance/projection.h"

int (*g_psx_projection_command)(CPUState* cpu, uint32_t command);

void psx_projection_reset_session() {}
