// Shared libraries with host code for guest code: native overlays and translated BIOS images. Bound
// at once and to themselves, so that two of them can bring functions of the same name. Emulation
// thread, or the start-up worker before it.
#pragma once

#include <cstdint>
#include <string>

// Null with the reason in `error`. A file that is cut off is refused before the system sees it,
// which would crash on it.
void* psx_overlay_posix_library_open(const std::string& path, std::string* error);

// Null for a missing symbol, and for a null library.
void* psx_overlay_posix_library_symbol(void* library, const char* name);
void* psx_overlay_posix_library_entry(void* library, uint32_t guest_address);  // func_XXXXXXXX
void psx_overlay_posix_library_close(void* library);

template <typename Function>
Function* library_function(void* library, const char* name) {
    return reinterpret_cast<Function*>(psx_overlay_posix_library_symbol(library, name));
}
