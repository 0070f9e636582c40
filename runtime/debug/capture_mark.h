// Keeps what led to a bad picture: one wide screenshot, and the rings of pictures and GPU events
// stand still until the mark is released. Emulation thread only.
#pragma once

#include <cstdint>
#include <string>

struct CaptureMark {
    bool frozen;
    uint64_t frame;
    uint64_t count;  // of marks taken
    std::string path;
    bool written;
};

extern CaptureMark g_capture_mark;

void debug_server_capture_mark();  // nothing while one is held
void release_capture_mark();

// Writes the picture of the native-wide surface. Returns null, or why there is none.
const char* write_wide_png(const std::string& path, int* width, int* height);
