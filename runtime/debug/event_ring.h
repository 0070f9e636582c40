// The last 65536 interrupt, DMA and scheduling events, for reports and the debug server. Devices
// record them through debug/hooks.h; detail and value are theirs to choose. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void event_ring_install(void);  // before the first event
uint64_t event_ring_total(void);
void event_ring_clear(void);

// All that are kept, as a JSON array. Null: event_ring.json in the working directory. Returns how
// many; -1 when the file cannot be written.
int event_ring_dump_file(const char* path);

// The newest `count` (0 or less: 256) as a JSON object. Returns its length.
int event_ring_dump_json(char* text, int size, int count);

PSX_C_END
