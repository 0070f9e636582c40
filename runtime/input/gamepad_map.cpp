#include "input/gamepad_map.h"

void load_input_config(const char*) {}
void psx_input_set_deadzone(int) {}
