#include "core/gte_precision.h"

int g_gte_geometry_correction = 0;

void gte_geometry_correction_set(int) {}

void gte_precision_timeline_invalidate(void) {}
