#include "core/cpu/gte_precision.h"

void gte_geometry_correction_set(int) {}

void gte_precision_timeline_invalidate(void) {}
