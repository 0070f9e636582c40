// Looks through an ordering table before the GPU draws it, to find the parts of the user interface
// that a widescreen picture must keep together. DMA calls these for every list it walks.
// Emulation thread only. Nothing is collected yet.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void gpu_ws_prepass_linked_list(uint32_t list_address);
// For every node header that the walk reads, and before its words are fed.
void gpu_ws_validate_linked_list_header(uint32_t node_address, uint32_t header);
void gpu_ws_validate_linked_list_node(uint32_t node_address, uint32_t word_count);

PSX_C_END
