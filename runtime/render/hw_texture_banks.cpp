#include "render/hooks.h"

#include <map>

#include "mods/texture_banks.h"
#include "render/hw_batch.h"
#include "render/hw_operations.h"
#include "render/hw_vram.h"

namespace {
std::map<uint32_t, uint32_t> textures;  // of the card, by bank
bool batching = false;
}  // namespace

void hw_set_texture_bank_batching(bool on) {
    if (on != batching) {
        hw_take_back("texture_bank");
        batching = on;
    }
}

bool hw_texture_bank_batching() {
    return batching;
}

bool hw_texture_banks_supported() {
    return hw.device && hw.device->make_words;
}

uint32_t hw_texture_bank(uint32_t bank) {
    const auto known = textures.find(bank);
    if (known != textures.end()) {
        return known->second;
    }
    int width, height;
    const uint16_t* pixels = mod_texture_bank_pixels(int(bank), &width, &height);
    if (!pixels) {
        return 0;
    }
    hw_take_back("texture_bank");
    return textures[bank] = hw.device->make_words(pixels, width, height);
}

void hw_forget_texture_banks(uint32_t first, uint32_t last) {
    const auto begin = textures.lower_bound(first), end = textures.upper_bound(last);
    if (begin == end) {
        return;
    }
    hw_take_back("texture_bank");
    hw_batch_flush();
    for (auto texture = begin; texture != end; ++texture) {
        hw.device->drop_texture(texture->second);
    }
    textures.erase(begin, end);
}
