#include "enhance/openxr.h"

// clang-format off

int psx_openxr_session_active() { return 0; }
void psx_openxr_shutdown() {}
void psx_openxr_stats(PsxOpenXrStats* stats) { *stats = {}; }
int psx_openxr_begin(int, int, double) { return 0; }
int psx_openxr_quad(double, double, double) { return 0; }
void psx_openxr_native_metadata(uint64_t) {}
int psx_openxr_end(int, int (*)(int, uint32_t)) { return 0; }
