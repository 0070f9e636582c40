// A player's own retail BIOS image, translated on his machine into a loadable module. Start-up and
// the launcher ask here for images that no compiled-in backend covers. Modules are built by the
// tools in the folder overlay_toolchain beside the program, and kept in its cache. Main thread;
// building also runs on the launcher's job thread, one at a time.
#pragma once

#include <stdint.h>

#include "guest/bios_backends.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Whether modules can be built in this folder of the program.
int psx_bios_module_supported(const char* folder);

// The model of a known retail image; null: not known.
const char* psx_bios_module_known_id(uint32_t crc32, uint32_t size);
int psx_bios_module_is_cached(const char* image_path, const char* folder);

// Finds, loads or, when allowed, builds the module of an image; null with a message.
const PsxBiosBackend* psx_bios_module_acquire(const char* image_path, const char* folder,
                                              int build_allowed, char* message, int message_size);

// Loads a module and registers its backend, which stays for the process; null with a message.
const PsxBiosBackend* psx_bios_module_load(const char* module_path, char* message,
                                           int message_size);

// Told about the progress of a build, with a fraction of 0 to 1 or below 0 when only the text is
// new; null ends it.
void psx_bios_module_set_progress(void (*progress)(void* context, const char* text, float fraction),
                                  void* context);
const char* psx_bios_module_last_message(void);

PSX_C_END
