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

// Guest address ranges as the user writes them: "0x80010000,0x80020000; 0x1F801800,0x1F801804". Any
// thread.
typedef struct TraceRange {
    uint32_t start, end;  // physical; the end is not part of it
} TraceRange;

// Returns how many there are; -1 for a text that cannot be read, -2 for more than `capacity`.
int psx_debug_parse_trace_ranges(const char* text, TraceRange* ranges, int capacity);
