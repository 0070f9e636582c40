// A texture pack in the DuckStation layout: a folder "replacements" with images whose names say
// what they replace, an optional "config.yaml", and a folder "dumps" into which the game's own
// textures are written for those who draw packs. Uploads of the game are remembered with their
// pixels, because names carry the hash of what was uploaded; whole texture pages are hashed as they
// lie in VRAM. The thread that owns the GPU.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "gpu/pixel_rect.h"
#include "gpu/vram_tiles.h"
#include "textures/draw_query.h"
#include "textures/duckstation_names.h"
#include "textures/texture_images.h"

struct DuckTextureConfig {
    uint16_t max_vram_write_splits = 0;  // how often an upload may be cut and stay known
    uint16_t max_vram_write_coalesce_width = 0, max_vram_write_coalesce_height = 0;
    uint16_t dump_texture_width_threshold = 16, dump_texture_height_threshold = 16;
    uint16_t dump_vram_write_width_threshold = 128, dump_vram_write_height_threshold = 128;
    bool dump_texture_pages = false, dump_full_texture_pages = false;
    bool dump_texture_force_alpha_channel = false, dump_vram_write_force_alpha_channel = true;
    bool dump_c16_textures = false;
    bool reduce_palette_range = true;
    bool convert_copies_to_writes = false;
    bool replacement_scale_linear_filter = false;
};

// A replacement that shows in a draw. Positions are texels of the draw's page.
struct DuckTextureMatch {
    const DuckTextureKey* key;
    uint64_t entry_id;  // index + 1
    const std::string* path;
    int origin_u, origin_v;  // where the replaced part begins
    PixelRect visible;       // what the draw sees of it and VRAM still holds
};

struct DuckTexturePack {
    struct Entry {
        DuckTextureKey key;
        std::string path;
        bool ambiguous = false;  // a second file has the same name
    };
    using EntriesByHash = std::unordered_map<uint64_t, std::vector<uint32_t>>;
    struct PageGroup {
        PixelRect region;  // of a page, in texels
        EntriesByHash entries;
    };

    // --- Made once from the folder ---

    std::string root;
    std::filesystem::path replacements, dumps;
    std::string notes;  // what is wrong with single files
    uint64_t notes_count = 0, ambiguous_count = 0;
    std::vector<Entry> entries;
    std::unordered_map<std::string, uint32_t> names;
    EntriesByHash uploads_index[3];                          // by depth
    std::unordered_map<uint64_t, PageGroup> pages_index[3];  // by depth, then region
    DuckTextureConfig config;
    uint64_t snapshot_budget = 64 << 20;
    size_t hash_cache_capacity = 256;

    // --- What the game does with VRAM ---

    // A texture as it was drawn with one palette.
    struct Usage {
        PixelRect area;  // in the source
        std::array<uint16_t, 256> palette;
        uint16_t palette_entries;
        uint64_t palette_hash;
        uint16_t clut_x, clut_y;
        uint8_t depth;
        bool semi_transparent;

        PixelRect clut() const { return clut_rect(clut_x, clut_y, palette_entries); }
    };
    // Pixels as they were uploaded, or a texture page as it was first drawn.
    struct Source {
        PixelRect area;  // in VRAM
        uint64_t hash;
        std::vector<uint16_t> pixels;
        std::vector<Usage> usage;
        bool is_page;
        bool used = false;   // by a draw
        bool dirty = false;  // has usage that is not dumped yet
    };
    using SharedSource = std::shared_ptr<Source>;
    struct Upload {
        SharedSource source;
        PixelRect area;   // what VRAM still holds of it
        unsigned splits;  // how often it was cut
    };
    struct PageSource {
        SharedSource source;
        uint8_t depth;
        uint16_t clut_x, clut_y;
    };
    struct PendingCopy {
        PixelRect source, area;
        unsigned splits;
    };
    struct HashedArea {
        PixelRect area;
        uint64_t hash;
    };
    struct Answer {
        uint64_t question;
        HdTextureDrawQuery query;
        int result;
        std::vector<DuckTextureMatch> matches;
    };

    std::vector<Upload> uploads;
    std::vector<PageSource> page_sources;
    std::deque<SharedSource> sources;  // oldest first
    uint64_t snapshot_bytes = 0;       // of all sources
    size_t usage_count = 0;            // of all sources
    std::vector<PendingCopy> pending_copies;
    bool copy_pending = false;
    std::deque<HashedArea> hashed_areas;
    std::deque<Answer> answers;
    std::array<uint16_t, 1024> answer_places = {};  // where an answer was last; it may have moved
    VramTiles watched;                              // holds everything above; may hold more
    uint64_t revision = 1;                          // advances when answers may change

    // --- Dumping ---

    // Names that were written already; a pack that is read anew shares it.
    struct DumpHistory {
        std::unordered_set<std::string> names;
        std::deque<std::string> order;
    };
    std::shared_ptr<DumpHistory> dump_history = std::make_shared<DumpHistory>();
    uint64_t dumped_textures = 0;
    unsigned draw_count = 0;
    std::chrono::steady_clock::time_point next_checkpoint =
        std::chrono::steady_clock::now() + std::chrono::seconds(1);

    std::string last_error;
    bool budget_noted = false;
    TextureImages images{512};

    void note(const std::string& text);
};

struct DuckTexturePackInfo {
    std::string diagnostic;
    uint64_t pending_dump_sources, pending_usage_records;
    TextureImages::Counters images;
};

// Null with `error` set only when the folder as a whole cannot be used.
std::unique_ptr<DuckTexturePack> duck_texture_pack_create(const char* folder, std::string* error);
DuckTexturePackInfo duck_texture_pack_get_info(DuckTexturePack& pack);
std::vector<TextureImages::File> duck_texture_pack_files(const DuckTexturePack& pack);

// --- VRAM (duckstation_uploads.cpp). Rectangles lie in VRAM; only invalidated ones may wrap ---

uint64_t duck_texture_hash_rect(const uint16_t* vram, const PixelRect& area);

// Whether any replacement belongs to an upload of this hash.
bool duck_texture_pack_replaces(const DuckTexturePack& pack, uint64_t hash);

// False: not remembered, it is too large or lies partly outside.
bool duck_texture_pack_track_upload(DuckTexturePack& pack, int x, int y, int w, int h,
                                    const uint16_t* vram);
void duck_texture_pack_invalidate(DuckTexturePack& pack, int x, int y, int w, int h);

// Around a copy within VRAM. The first returns whether the second is wanted.
bool duck_texture_pack_begin_copy(DuckTexturePack& pack, int src_x, int src_y, int dst_x, int dst_y,
                                  int w, int h);
bool duck_texture_pack_end_copy(DuckTexturePack& pack, const uint16_t* vram);

void duck_texture_pack_reset_tracking(DuckTexturePack& pack);

// A pack that is read anew goes on with what the old one knows.
bool duck_texture_pack_copy_tracking(DuckTexturePack& pack, const DuckTexturePack& old);

// Takes the pixels of an area. Null when the budget has no room for them.
DuckTexturePack::SharedSource duck_texture_capture(DuckTexturePack& pack, const PixelRect& area,
                                                   const uint16_t* vram, bool is_page);

// --- Draws (duckstation_match.cpp) ---

// What the draw samples, in VRAM; empty when that is no valid question.
PixelRect duck_texture_query_rect(const HdTextureDrawQuery& query);

// All replacements in a draw, in drawing order. 1: found; 0: none; 2: one of them is ambiguous; -1:
// too many to look at. The matches stay valid until VRAM is written.
constexpr size_t MOST_TEXTURE_MATCHES = 64;
int duck_texture_pack_match_parts(DuckTexturePack& pack, const HdTextureDrawQuery& query,
                                  bool semi_transparent,
                                  const std::vector<DuckTextureMatch>** matches);

// --- Dumping (duckstation_dump.cpp). Failures set `error` ---

// 1: the draw showed something new; 0: it did not; -1: failed.
int duck_texture_pack_dump_draw(DuckTexturePack& pack, const HdTextureDrawQuery& query,
                                bool semi_transparent, std::string* error);
bool duck_texture_pack_checkpoint_dumps(DuckTexturePack& pack, std::string* error);
bool duck_texture_pack_flush_dumps(DuckTexturePack& pack, std::string* error);

// After a failure: what could not be written is given up, and dumping may begin anew.
void duck_texture_pack_reset_dump(DuckTexturePack& pack);

// Writes what is known of a source; forgets its usage unless told to keep it.
bool duck_texture_finalize(DuckTexturePack& pack, DuckTexturePack::Source& source, bool keep_usage);
