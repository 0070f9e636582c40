// Ends the runtime's services in order, before the program ends: main does it when the guest is
// done, menus and netplay when they end the program themselves. It may run twice. Emulation thread.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

void shutdown_runtime(void);

PSX_C_END
