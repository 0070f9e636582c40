// A BIOS backend without any code, for tests and tools: its dispatch loop hands everything in RAM
// to the interpreter. It is not registered; whoever wants to run guest code activates it.
#pragma once

#include "guest/bios_backends.h"

extern const PsxBiosBackend no_bios_backend;
