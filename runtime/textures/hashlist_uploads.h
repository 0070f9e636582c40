// Which uploads of the game still lie in VRAM, whole or in pieces, with the CRC-32 of what was
// uploaded. That CRC names a replacement texture. The thread that owns the GPU.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "gpu/pixel_rect.h"
#include "gpu/vram_tiles.h"

class UploadTracker {
  public:
    struct Fragment {
        PixelRect area;          // in VRAM
        int source_x, source_y;  // where it lies in the uploaded image
    };
    struct Upload {
        uint32_t hash;
        uint16_t width, height;
        std::vector<Fragment> fragments;

        bool covers(const PixelRect& area) const;
    };

    // `words` are the pixels as they stand in VRAM. Returns their hash.
    uint32_t track(int x, int y, int w, int h, const uint16_t* words);
    void invalidate(int x, int y, int w, int h);  // overwritten; may run over VRAM's edges
    void reset();

    size_t size() const { return uploads_.size(); }

    // Uploads that share VRAM with any of the areas, oldest first. Valid until the next call.
    const std::vector<uint64_t>& near(const std::vector<PixelRect>& areas);
    const Upload& upload(uint64_t serial) const { return uploads_.at(serial); }
    const std::map<uint64_t, Upload>& all() const { return uploads_; }

    // As bytes with a version, for save slots and for a pack that is read anew. Empty: too large to
    // be kept. Loading refuses everything that tracking could not have written.
    std::vector<uint8_t> save() const;
    static bool check(const uint8_t* bytes, size_t size);
    bool load(const uint8_t* bytes, size_t size);

  private:
    static constexpr int CELL = 32, COLUMNS = 32, ROWS = 16;

    void enter(uint64_t serial, const Upload& upload);
    void leave(uint64_t serial, const Upload& upload);

    uint64_t next_serial_ = 1;
    std::map<uint64_t, Upload> uploads_;  // by serial
    std::array<std::vector<uint64_t>, COLUMNS * ROWS> cells_;
    std::vector<uint64_t> found_;
};
