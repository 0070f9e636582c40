// Compiles captured overlays in a child process while the game runs. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

typedef struct CodeProvider {
    const char* name;
    int (*configured)(void);
    int (*request)(void);  // 1: a run was started
    int (*busy)(void);     // a run goes on, or its result is not taken up yet
    void (*poll)(void);    // once per guest frame
} CodeProvider;

PSX_C_BEGIN

const CodeProvider* code_provider_active(void);
int autocompile_busy(void);
void autocompile_shutdown(void);

const char* autocompile_degraded_reason(void);  // null: all is well
int autocompile_status_json(char* text, int size);

PSX_C_END
