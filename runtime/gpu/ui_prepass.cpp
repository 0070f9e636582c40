#include "gpu/ui_prepass.h"

// A picture of the console's own width needs no help with the user interface.
void gpu_ws_prepass_linked_list(uint32_t) {}
void gpu_ws_validate_linked_list_header(uint32_t, uint32_t) {}
void gpu_ws_validate_linked_list_node(uint32_t, uint32_t) {}
