// What was presented and when, in small fixed records, and the way of a screenshot request to
// whichever renderer presents next. Any thread that presents.
#pragma once

#include <cstddef>
#include <cstdint>

#include "support/c_linkage.h"

enum { PRESENTER_SOFTWARE = 1, PRESENTER_OPENGL, PRESENTER_VULKAN };

PSX_C_BEGIN

void psx_video_telemetry_present(int status);  // above 0: the frame was shown

// How the frame was composed; `presenter` is PRESENTER_..., sizes in pixels, 0 where unknown.
void psx_video_telemetry_compose(uint32_t presenter, uint32_t scale, uint32_t source_width,
                                 uint32_t source_height, uint32_t output_width,
                                 uint32_t output_height, uint32_t shown_width,
                                 uint32_t shown_height);

// Takes the request for a screenshot, if there is one, with the path to write it to. The taker says
// afterwards whether it was written.
bool present_shot_take(char* path, size_t size);
void present_shot_done(bool written);

// Writes JSON for the run report; returns its length.
int stack_profile_json(char* text, size_t size);

PSX_C_END
