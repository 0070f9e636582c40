// A player's own retail BIOS image, translated on his machine into a loadable module. Start-up and
// the launcher ask here for images that no compiled-in backend covers. Modules are built by the
// tools in the folder overlay_toolchain beside the program, and kept in its cache. Main thread;
// building also runs on the launcher's job thread, one at a time.
#pragma once

#include <stdint.h>

#include <filesystem>
#include <functional>

#include "guest/bios_backends.h"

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

// ---- The players' files ----

// The image that messages ask for, and the name of the file that it usually comes in.
inline const PsxKnownBiosImage& usual_bios_image = psx_known_bios_images[0];
constexpr char USUAL_BIOS_FILE[] = "SCPH1001.BIN";

// Looks where such files usually lie, in the folder and in so many above it. Empty when there is
// none that `accepts` takes.
std::filesystem::path find_bios_file(
    std::filesystem::path folder, int levels,
    const std::function<bool(const std::filesystem::path&)>& accepts);
