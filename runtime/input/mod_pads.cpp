#include "input/mod_pads.h"

void mod_controller_source_reset() {}
void mod_pad_transform_reset() {}
void mod_controller_source_begin_frame() {}
