// The debug server: a tool on this machine sends one command as a line of JSON and gets the answer.
// It is not built yet: its door is closed, and these are the answers of a closed door.
// debug/hooks.h has what the rest of the runtime calls. Any thread.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// Whether tools can reach the server, at which port, and the errno that kept it from listening.
// Each pointer may be null.
void debug_server_get_status(int* listening, int* port, int* error);

uint64_t debug_server_get_tcp_stall_ms(void);  // spent on sending answers
uint32_t debug_server_get_tcp_drops(void);     // clients sent away

PSX_C_END
