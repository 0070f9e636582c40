// A texture pack as a list of hashes: PNG files named after the CRC-32 of a texture as the game
// uploads it and of the palette that it is drawn with ("1A2B3C4D-5E6F7A8B.png", or "...-index.png"
// for every palette). A Hashes.ini may give them names. The thread that owns the GPU.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "textures/draw_query.h"
#include "textures/hashlist_uploads.h"
#include "textures/texture_images.h"

constexpr uint32_t HD_ANY_CLUT = 0xFFFFFFFF;  // the palette hash of "index" files

struct HdTexturePack {
    struct Entry {
        uint32_t texture_hash, clut_hash;
        std::string path, name;
        bool ambiguous;  // several files claim it: none is used
    };

    std::string root, folder;
    std::unordered_map<uint64_t, Entry> table;  // by hd_texture_key
    std::unordered_set<uint32_t> texture_hashes;
    uint32_t identity = 0;  // of the set of keys; never 0
    uint64_t png_count = 0, ambiguous_count = 0, named_count = 0;
    UploadTracker uploads;
    TextureImages images;

    std::vector<TextureImages::File> files() const;  // of every entry that is used
};

struct HdTextureMatch {
    const HdTexturePack::Entry* entry;
    uint16_t width, height;       // of the upload, in VRAM words
    uint16_t source_x, source_y;  // where the draw's first texel lies in it
};

constexpr uint64_t hd_texture_key(uint32_t texture_hash, uint32_t clut_hash) {
    return uint64_t(texture_hash) << 32 | clut_hash;
}

// Null with `error` set when the folder is no such pack.
std::unique_ptr<HdTexturePack> hd_texture_pack_create(const char* folder, std::string* error);

// CRC-32 of the palette that a draw uses; 0 for direct colours.
uint32_t hd_texture_hash_clut(const uint16_t* vram, int clut_x, int clut_y, int depth);

// The one upload that holds everything that the draw samples, with its replacement. 1: found; 0:
// none; 2: several.
int hd_texture_pack_match(HdTexturePack* pack, const HdTextureDrawQuery& query,
                          HdTextureMatch* match);

// The uploads at a word of VRAM as JSON objects, newest first. Returns how many fit the buffer.
int hd_texture_pack_debug_uploads_at(const HdTexturePack& pack, int x, int y, char* text, int size);
