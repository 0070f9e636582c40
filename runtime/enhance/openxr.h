// Stereo pictures in a headset. This program is built without the OpenXR layer, so no session ever
// runs. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

typedef struct PsxOpenXrStats {
    uint64_t session_generation, submitted_generation;
    int32_t running, tracking;
    uint64_t submitted, empty, failures;
    int32_t stereo_active;
} PsxOpenXrStats;

PSX_C_BEGIN

int psx_openxr_session_active(void);
void psx_openxr_shutdown(void);
void psx_openxr_stats(PsxOpenXrStats* stats);

// One frame: each returns 0 when there is no session to take it.
int psx_openxr_begin(int width, int height, double time);
int psx_openxr_quad(double distance_m, double width_m, double height_m);
void psx_openxr_native_metadata(uint64_t frame);
int psx_openxr_end(int submit, int (*copy_eye)(int eye, uint32_t texture));

PSX_C_END
