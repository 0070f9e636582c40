#include "codegen/bios_modules.h"

#include <cstdio>

int psx_bios_module_supported(const char*) {
    return 0;
}

const char* psx_bios_module_known_id(uint32_t crc32, uint32_t size) {
    for (const PsxKnownBiosImage& image : psx_known_bios_images) {
        if (image.crc32 == crc32 && image.size == size) {
            return image.model_id;
        }
    }
    return nullptr;
}

int psx_bios_module_is_cached(const char*, const char*) {
    return 0;
}

const PsxBiosBackend* psx_bios_module_acquire(const char*, const char*, int, char* message,
                                              int message_size) {
    std::snprintf(message, size_t(message_size), "not built yet");
    return nullptr;
}

void psx_bios_module_set_progress(void (*)(void*, const char*, float), void*) {}
