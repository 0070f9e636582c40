// PSX_ variables that arm recorders from the first frame on. The debug server reads them when it
// opens; the program alone does not. Emulation thread only.
#pragma once

#include <cstdint>

// What only the debug server's commands use.
struct DebugServerSettings {
    // The trace of function entries keeps to these addresses.
    struct {
        bool on = false;
        uint32_t first = 0, end = UINT32_MAX;
    } function_filter;

    // Physical RAM whose stores the write traces record beside their own.
    struct {
        struct {
            uint32_t first, end;
        } ranges[8] = {};
        int count = 0;
        char refusal[96] = "";  // why the variable was not followed
    } boot_writes;
};

extern DebugServerSettings g_debug_server_settings;

void debug_server_read_environment();
