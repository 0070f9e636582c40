#include "textures/hashlist_uploads.h"

#include <algorithm>

#include "gpu/vram_tiles.h"
#include "support/bytes.h"
#include "support/checksums.h"

namespace {

// The areas that are still uncovered after a piece of the cover is taken away from them.
std::vector<PixelRect> without(const std::vector<PixelRect>& areas, const PixelRect& cover) {
    std::vector<PixelRect> rest;
    for (const PixelRect& area : areas) {
        if (area.overlaps(cover)) {
            area.for_each_part_outside(cover, [&](const PixelRect& part) { rest.push_back(part); });
        } else {
            rest.push_back(area);
        }
    }
    return rest;
}

template <typename Visit>
void for_each_cell(const PixelRect& area, Visit&& visit) {
    for (int row = area.y0 / 32; row <= area.y1 / 32; ++row) {
        for (int column = area.x0 / 32; column <= area.x1 / 32; ++column) {
            visit(size_t(row * 32 + column));
        }
    }
}

}  // namespace

bool UploadTracker::Upload::covers(const PixelRect& area) const {
    std::vector<PixelRect> open = {area};
    for (const Fragment& fragment : fragments) {
        if (open.empty()) {
            break;
        }
        open = without(open, fragment.area);
    }
    return open.empty();
}

void UploadTracker::enter(uint64_t serial, const Upload& upload) {
    for (const Fragment& fragment : upload.fragments) {
        for_each_cell(fragment.area, [&](size_t cell) {
            // An upload enters all its cells in one go, so it can only be the last one.
            if (cells_[cell].empty() || cells_[cell].back() != serial) {
                cells_[cell].push_back(serial);
            }
        });
    }
}

void UploadTracker::leave(uint64_t serial, const Upload& upload) {
    for (const Fragment& fragment : upload.fragments) {
        for_each_cell(fragment.area, [&](size_t cell) { std::erase(cells_[cell], serial); });
    }
}

const std::vector<uint64_t>& UploadTracker::near(const std::vector<PixelRect>& areas) {
    found_.clear();
    for (const PixelRect& area : areas) {
        for_each_cell(area, [this](size_t cell) {
            found_.insert(found_.end(), cells_[cell].begin(), cells_[cell].end());
        });
    }
    std::ranges::sort(found_);
    found_.erase(std::unique(found_.begin(), found_.end()), found_.end());
    return found_;
}

uint32_t UploadTracker::track(int x, int y, int w, int h, const uint16_t* words) {
    invalidate(x, y, w, h);
    Upload upload = {crc32_compute(words, uint64_t(w) * h * 2), uint16_t(w), uint16_t(h), {}};
    for_each_wrapped_piece(x, y, w, h, [&](const PixelRect& piece, int column, int row) {
        upload.fragments.push_back({piece, column, row});
    });
    const uint64_t serial = next_serial_++;
    enter(serial, upload);
    return uploads_.emplace(serial, std::move(upload)).first->second.hash;
}

void UploadTracker::invalidate(int x, int y, int w, int h) {
    if (uploads_.empty()) {
        return;
    }
    std::vector<PixelRect> areas;
    for_each_wrapped_piece(x, y, w, h,
                           [&](const PixelRect& piece, int, int) { areas.push_back(piece); });
    for (const uint64_t serial : near(areas)) {
        const auto entry = uploads_.find(serial);
        Upload& upload = entry->second;
        const auto is_hit = [&](const Fragment& fragment) {
            return std::ranges::any_of(
                areas, [&](const PixelRect& area) { return area.overlaps(fragment.area); });
        };
        if (std::ranges::none_of(upload.fragments, is_hit)) {
            continue;
        }
        leave(serial, upload);
        for (const PixelRect& area : areas) {
            std::vector<Fragment> rest;
            for (const Fragment& whole : upload.fragments) {
                if (!whole.area.overlaps(area)) {
                    rest.push_back(whole);
                    continue;
                }
                whole.area.for_each_part_outside(area, [&](const PixelRect& part) {
                    rest.push_back({part, whole.source_x + part.x0 - whole.area.x0,
                                    whole.source_y + part.y0 - whole.area.y0});
                });
            }
            upload.fragments.swap(rest);
        }
        if (upload.fragments.empty()) {
            uploads_.erase(entry);
        } else {
            enter(serial, upload);
        }
    }
}

void UploadTracker::reset() {
    uploads_.clear();
    for (std::vector<uint64_t>& cell : cells_) {
        cell.clear();
    }
}

// --- As bytes ---

namespace {

constexpr uint32_t MAGIC = 0x31544448;  // "HDT1"
constexpr uint32_t VERSION = 1;
constexpr size_t MOST_UPLOADS = 8192, MOST_FRAGMENTS = 262144, LARGEST_STATE = 8 << 20;

struct State {
    uint64_t next_serial = 1;
    std::map<uint64_t, UploadTracker::Upload> uploads;
};

// Each word of VRAM belongs to the newest upload there, so no two pieces overlap. Marking the words
// tells at once what comparing all pairs of pieces would take minutes for.
class Occupancy {
  public:
    bool take(const PixelRect& area) {
        for (int y = area.y0; y <= area.y1; ++y) {
            const auto row = taken_.begin() + ptrdiff_t(y) * VRAM_WIDTH;
            if (std::find(row + area.x0, row + area.x1 + 1, true) != row + area.x1 + 1) {
                return false;
            }
            std::fill(row + area.x0, row + area.x1 + 1, true);
        }
        return true;
    }

  private:
    std::vector<bool> taken_ = std::vector<bool>(size_t(VRAM_WIDTH) * VRAM_HEIGHT);
};

bool read_fragment(SnapshotCursor& in, const UploadTracker::Upload& upload,
                   UploadTracker::Fragment* fragment) {
    uint16_t x, y, w, h, source_x, source_y;
    if (!(in.get(x) && in.get(y) && in.get(w) && in.get(h) && in.get(source_x) &&
          in.get(source_y)) ||
        w == 0 || h == 0 || x + w > VRAM_WIDTH || y + h > VRAM_HEIGHT ||
        source_x + w > upload.width || source_y + h > upload.height) {
        return false;
    }
    *fragment = {{x, y, x + w - 1, y + h - 1}, source_x, source_y};
    return true;
}

bool parse(const uint8_t* bytes, size_t size, State* state) {
    uint32_t magic = 0, version = 0, count = 0, reserved = 0;
    SnapshotCursor in = SnapshotCursor::reading(bytes, size);
    if (size > LARGEST_STATE || !in.get(magic) || !in.get(version) || !in.get(state->next_serial) ||
        !in.get(count) || !in.get(reserved) || magic != MAGIC || version != VERSION ||
        state->next_serial == 0 || reserved != 0 || count > MOST_UPLOADS) {
        return false;
    }
    Occupancy occupancy;
    size_t fragments = 0;
    for (uint32_t i = 0; i < count; ++i) {
        uint64_t serial = 0;
        uint32_t pieces = 0;
        UploadTracker::Upload upload = {};
        if (!in.get(serial) || !in.get(upload.hash) || !in.get(upload.width) ||
            !in.get(upload.height) || !in.get(pieces) || serial == 0 ||
            serial >= state->next_serial || upload.width == 0 || upload.width > VRAM_WIDTH ||
            upload.height == 0 || upload.height > VRAM_HEIGHT || pieces == 0 ||
            (fragments += pieces) > MOST_FRAGMENTS || pieces > in.remaining() / 12) {
            return false;
        }
        upload.fragments.resize(pieces);
        for (UploadTracker::Fragment& fragment : upload.fragments) {
            if (!read_fragment(in, upload, &fragment) || !occupancy.take(fragment.area)) {
                return false;
            }
        }
        if (!state->uploads.emplace(serial, std::move(upload)).second) {
            return false;
        }
    }
    return in.remaining() == 0;
}

}  // namespace

std::vector<uint8_t> UploadTracker::save() const {
    size_t fragments = 0;
    for (const auto& [serial, upload] : uploads_) {
        fragments += upload.fragments.size();
    }
    const size_t size = 24 + 20 * uploads_.size() + 12 * fragments;
    if (uploads_.size() > MOST_UPLOADS || fragments > MOST_FRAGMENTS || size > LARGEST_STATE) {
        return {};
    }
    std::vector<uint8_t> bytes(size);
    SnapshotCursor out = SnapshotCursor::writing(bytes.data(), size);
    out.put(MAGIC);
    out.put(VERSION);
    out.put(next_serial_);
    out.put(uint32_t(uploads_.size()));
    out.put(uint32_t(0));
    for (const auto& [serial, upload] : uploads_) {
        out.put(serial);
        out.put(upload.hash);
        out.put(upload.width);
        out.put(upload.height);
        out.put(uint32_t(upload.fragments.size()));
        for (const Fragment& fragment : upload.fragments) {
            for (const int value : {fragment.area.x0, fragment.area.y0, fragment.area.width(),
                                    fragment.area.height(), fragment.source_x, fragment.source_y}) {
                out.put(uint16_t(value));
            }
        }
    }
    return bytes;
}

bool UploadTracker::check(const uint8_t* bytes, size_t size) {
    State state;
    return parse(bytes, size, &state);
}

bool UploadTracker::load(const uint8_t* bytes, size_t size) {
    State state;
    if (!parse(bytes, size, &state)) {
        return false;
    }
    reset();
    next_serial_ = state.next_serial;
    uploads_ = std::move(state.uploads);
    for (const auto& [serial, upload] : uploads_) {
        enter(serial, upload);
    }
    return true;
}
