#include "textures/texture_packs.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <future>
#include <string>
#include <thread>
#include <utility>

#include "support/bytes.h"
#include "support/c_results.h"
#include "support/checksums.h"
#include "support/child_process.h"
#include "textures/compositions.h"
#include "textures/duckstation_texture_pack.h"
#include "textures/hashlist_pack.h"

namespace fs = std::filesystem;

// One chosen folder is in use at a time. It always is a pack of named files, which also dumps the
// game's textures; a folder of hashed files is read as such besides, and then answers alone. Both
// follow every change of VRAM.

namespace {

constexpr uint64_t VRAM_WORDS = uint64_t(VRAM_WIDTH) * VRAM_HEIGHT;
constexpr uint64_t PRELOAD_BUDGET = 512 << 20;
constexpr unsigned PRELOAD_THREADS = 4;
constexpr size_t MOST_RESIDENT = 256;  // uploads

struct Session {
    std::string root;
    std::unique_ptr<HdTexturePack> hashed;  // null: not such a folder
    std::unique_ptr<DuckTexturePack> named;
    bool replacements = false, dump = false;
    bool dump_failed = false;  // until dumping is switched again
    bool copy_pending = false;
    Compositions compositions;
    std::string last_error;
    std::deque<std::string> diagnostics;  // handed out; callers keep the pointers
    std::vector<PixelRect> resident;      // uploads with a replacement, oldest first
    uint64_t draw_queries = 0, matched_draws = 0, ready_draws = 0, applied_draws = 0;
    uint64_t gl_uploads = 0, gl_evictions = 0;
    std::jthread preloading;  // uses the packs above
};

struct State {
    std::unique_ptr<Session> session;
    const uint16_t* vram = nullptr;
    bool dumps_suppressed = false;
    uint64_t generation = 1;
    const GpuHdTextureCard* card = nullptr;
} state;

void card_set_mode(int on) {
    if (state.card) {
        state.card->set_mode(on);
    }
}

void card_clear_cache() {
    if (state.card) {
        state.card->clear_cache();
    }
}

void take_gpu_back(const char* why) {
    if (state.card) {
        state.card->take_gpu_back(why);
    }
}

int refuse(char* message, int size, const std::string& reason) {
    copy_text(message, size, reason);
    return 0;
}

void install(std::unique_ptr<Session> session) {
    card_clear_cache();
    state.session = std::move(session);
    state.generation++;
}

void reset_tracking(Session& session) {
    card_clear_cache();
    session.compositions.clear();
    session.copy_pending = false;
    if (session.hashed) {
        session.hashed->uploads.reset();
    }
    duck_texture_pack_reset_tracking(*session.named);
}

// --- Uploads that survive a state load ---

void remember_resident(Session& session, const PixelRect& area) {
    if (std::find(session.resident.begin(), session.resident.end(), area) !=
        session.resident.end()) {
        return;
    }
    session.resident.push_back(area);
    uint64_t pixels = 0;
    for (const PixelRect& one : session.resident) {
        pixels += uint64_t(one.width()) * uint64_t(one.height());
    }
    while (session.resident.size() > 1 &&
           (session.resident.size() > MOST_RESIDENT || pixels > VRAM_WORDS)) {
        const PixelRect& oldest = session.resident.front();
        pixels -= uint64_t(oldest.width()) * uint64_t(oldest.height());
        session.resident.erase(session.resident.begin());
    }
}

void remember_resident(Session& session, const DuckTexturePack::Upload& upload) {
    if (duck_texture_pack_replaces(*session.named, upload.source->hash)) {
        remember_resident(session, upload.source->area);
    }
}

// --- A new folder ---

bool is_meant_as_hash_list(const fs::path& folder) {
    constexpr std::string_view SUFFIX = "-texture-replacements";
    std::error_code error;
    return fs::exists(folder / "Hashes.ini", error) ||
           fs::exists(folder.parent_path() / "Hashes.ini", error) ||
           folder.filename().string().ends_with(SUFFIX);
}

std::unique_ptr<Session> open_session(const char* folder, bool replacements, bool dump,
                                      std::string* error) {
    auto session = std::make_unique<Session>();
    session->root = folder;
    session->replacements = replacements;
    session->dump = dump;
    const fs::path path = folder;
    session->hashed = hd_texture_pack_create(folder, error);
    if (!session->hashed) {
        if (is_meant_as_hash_list(path)) {
            return nullptr;
        }
        const fs::path root = path.filename() == "replacements" ? path.parent_path() : path;
        fs::create_directories(root / "replacements");
        fs::create_directories(root / "dumps");
    }
    session->named = duck_texture_pack_create(folder, error);
    return session->named ? std::move(session) : nullptr;
}

using Files = std::vector<TextureImages::File>;

void preload(const std::stop_token& stop, TextureImages& named_images, const Files& named_files,
             TextureImages* hashed_images, const Files& hashed_files) {
    const auto start = std::chrono::steady_clock::now();
    HdPreloadStats named = {}, hashed = {};
    const int named_result =
        named_images.preload(named_files, PRELOAD_BUDGET, PRELOAD_THREADS, stop, &named);
    const int hashed_result =
        hashed_images
            ? hashed_images->preload(
                  hashed_files, PRELOAD_BUDGET - std::min(PRELOAD_BUDGET, named.resident_bytes),
                  PRELOAD_THREADS, stop, &hashed)
            : 1;
    const bool failed = named_result < 0 || hashed_result < 0;
    if (stop.stop_requested() || (named.total + hashed.total == 0 && !failed)) {
        return;
    }
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::steady_clock::now() - start);
    std::printf(
        "tessarune: texture pack: preloaded %u/%u images (%.1f MiB) in %lld ms%s; %u over the %u "
        "MiB preload cap, %u failed (%u worker errors); the rest decode on demand\n",
        named.resident + hashed.resident, named.total + hashed.total,
        double(named.resident_bytes + hashed.resident_bytes) / (1 << 20),
        static_cast<long long>(elapsed.count()),
        failed                                    ? " (preload error)"
        : named_result == 1 && hashed_result == 1 ? " (complete)"
                                                  : " (partial)",
        named.over_budget + hashed.over_budget, unsigned(PRELOAD_BUDGET >> 20),
        named.failed + hashed.failed, named.worker_errors + hashed.worker_errors);
}

// Small packs are complete when this returns. Large ones go on loading beside the game, which then
// gets each image as soon as it is ready.
void start_preload(Session& session) {
    constexpr std::chrono::milliseconds LONGEST_WAIT(100);
    std::promise<void> done;
    const std::future<void> finished = done.get_future();
    session.preloading = std::jthread(
        [done = std::move(done), named = session.named.get(), hashed = session.hashed.get(),
         named_files = duck_texture_pack_files(*session.named),
         hashed_files = session.hashed ? session.hashed->files()
                                       : Files()](const std::stop_token& stop) mutable {
            work_in_background();
            try {
                preload(stop, named->images, named_files, hashed ? &hashed->images : nullptr,
                        hashed_files);
            } catch (const std::exception& error) {  // the images decode on demand
                std::fprintf(stderr, "tessarune: texture pack: preload: %s\n", error.what());
            }
            done.set_value();
        });
    finished.wait_for(LONGEST_WAIT);
}

// The old session's dumps must be on disk before it goes. After a refusal they are given up, so
// that the next attempt is not refused for the same reason.
bool finish_old(Session& old, std::string* error) {
    if (duck_texture_pack_flush_dumps(*old.named, error)) {
        return true;
    }
    duck_texture_pack_reset_dump(*old.named);
    old.last_error = *error;
    return false;
}

bool carry_tracking_over(const Session& old, Session& session, std::string* error) {
    if ((!old.replacements && !old.dump) || old.root != session.root) {
        return true;
    }
    if (!duck_texture_pack_copy_tracking(*session.named, *old.named)) {
        *error = "Could not preserve texture-upload tracking during reload.";
        return false;
    }
    session.resident = old.resident;
    for (const DuckTexturePack::Upload& upload : session.named->uploads) {
        remember_resident(session, upload);
    }
    if (!old.hashed || !session.hashed) {
        return true;
    }
    const std::vector<uint8_t> tracking = old.hashed->uploads.save();
    if (tracking.empty()) {
        *error = "Could not save Beetle texture-upload tracking during reload.";
        return false;
    }
    if (!session.hashed->uploads.load(tracking.data(), tracking.size())) {
        *error = "Could not restore Beetle texture-upload tracking during reload.";
        return false;
    }
    return true;
}

bool replace_session(std::unique_ptr<Session> session, std::string* error) {
    if (session->replacements) {
        start_preload(*session);
    }
    if (Session* old = state.session.get()) {
        card_clear_cache();
        if (!finish_old(*old, error) || !carry_tracking_over(*old, *session, error)) {
            return false;
        }
    }
    card_set_mode(session->replacements || session->dump);
    install(std::move(session));
    return true;
}

void announce(Session& session) {
    const DuckTexturePack& named = *session.named;
    const HdTexturePack* hashed = session.hashed.get();
    std::printf("tessarune: texture pack '%s': %zu replacements, %zu ambiguous, %zu ignored\n",
                session.root.c_str(),
                hashed ? hashed->table.size() - hashed->ambiguous_count : named.entries.size(),
                size_t(hashed ? hashed->ambiguous_count : named.ambiguous_count),
                size_t(named.notes_count));
    const std::string diagnostic = duck_texture_pack_get_info(*session.named).diagnostic;
    if (!diagnostic.empty()) {
        std::fprintf(stderr, "tessarune: texture pack: %s\n", diagnostic.c_str());
    }
}

// --- Draws ---

// What a draw samples once the texture window has moved its texels. False: nothing that a pack
// could answer.
bool make_query(uint32_t texpage, int clut_x, int clut_y, const int uv[4], uint32_t window,
                HdTextureDrawQuery* query) {
    const uint8_t depth = texpage >> 7 & 3;
    if (!uv || !state.vram || depth > TEXELS_15BIT || uv[0] < 0 || uv[0] > uv[2] || uv[2] > 255 ||
        uv[1] < 0 || uv[1] > uv[3] || uv[3] > 255) {
        return false;
    }
    const auto through_window = [](int low, int high, int mask, int offset, uint8_t* from,
                                   uint8_t* to) {
        if (mask == 0) {
            *from = uint8_t(low);
            *to = uint8_t(high);
            return;
        }
        *from = 255;
        *to = 0;
        for (int texel = low; texel <= high; ++texel) {
            const uint8_t moved = uint8_t((texel & ~(8 * mask)) | 8 * (offset & mask));
            *from = std::min(*from, moved);
            *to = std::max(*to, moved);
        }
    };
    *query = {.page_x = uint16_t((texpage & 15) * 64),
              .page_y = uint16_t(texpage & 16 ? 256 : 0),
              .depth = depth,
              .clut_x = uint16_t(clut_x),
              .clut_y = uint16_t(clut_y),
              .vram = state.vram};
    through_window(uv[0], uv[2], window & 31, window >> 10 & 31, &query->u_min, &query->u_max);
    through_window(uv[1], uv[3], window >> 5 & 31, window >> 15 & 31, &query->v_min, &query->v_max);
    return true;
}

void offer_dump(Session& session, const HdTextureDrawQuery& query, bool semi_transparent) {
    if (!session.dump || session.dump_failed || state.dumps_suppressed) {
        return;
    }
    std::string error;
    if (duck_texture_pack_dump_draw(*session.named, query, semi_transparent, &error) < 0) {
        session.dump_failed = true;
        session.last_error = error;
        duck_texture_pack_reset_dump(*session.named);  // unwritten dumps would fill its memory
    }
}

void fill_pixels(GpuHdTextureImage* image, const TextureImage& pixels) {
    image->pixels = pixels->rgba.data();
    image->width = pixels->width;
    image->height = pixels->height;
    image->stride = pixels->width * 4;
    image->lease = new TextureImage(pixels);
}

bool find_hashed(Session& session, const HdTextureDrawQuery& query, GpuHdTextureImage* image) {
    HdTexturePack& pack = *session.hashed;
    HdTextureMatch match;
    if (hd_texture_pack_match(&pack, query, &match) != 1) {
        return false;
    }
    session.matched_draws++;
    const HdTexturePack::Entry& entry = *match.entry;
    const uint64_t key = hd_texture_key(entry.texture_hash, entry.clut_hash);
    TextureImage pixels;
    if (pack.images.request({key, entry.path}) != TextureImages::READY ||
        pack.images.acquire(key, &pixels) != TextureImages::READY) {
        return false;
    }
    fill_pixels(image, pixels);
    const int texels = texels_per_word(query.depth);
    image->key = key;
    image->origin_u = query.u_min / texels * texels - texels * match.source_x;
    image->origin_v = query.v_min - match.source_y;
    image->texel_width = uint32_t(texels * match.width);
    image->texel_height = match.height;
    image->kind = entry.clut_hash == HD_ANY_CLUT ? HD_IMAGE_HASHED_ANY_PALETTE : HD_IMAGE_HASHED;
    return true;
}

TextureImage decoded(DuckTexturePack& pack, const DuckTextureMatch& match) {
    TextureImage pixels;
    if (pack.images.request({match.entry_id, *match.path}) == TextureImages::READY) {
        pack.images.acquire(match.entry_id, &pixels);
    }
    return pixels;
}

// One replacement shows everything that the draw samples.
bool use_single(DuckTexturePack& pack, const DuckTextureMatch& match, bool card_may_have_it,
                GpuHdTextureImage* image) {
    int width, height;
    if (card_may_have_it && state.card &&
        state.card->cached(match.entry_id, state.generation, &width, &height)) {
        image->width = uint32_t(width);
        image->height = uint32_t(height);
        image->stride = image->width * 4;
    } else if (const TextureImage pixels = decoded(pack, match)) {
        fill_pixels(image, pixels);
    } else {
        return false;
    }
    image->key = match.entry_id;
    image->origin_u = match.origin_u;
    image->origin_v = match.origin_v;
    image->texel_width = match.key->width;
    image->texel_height = match.key->height;
    image->kind = match.key->semi_transparent ? HD_IMAGE_NAMED_BLENDED : HD_IMAGE_NAMED;
    return true;
}

bool use_composition(Session& session, const HdTextureDrawQuery& query,
                     const std::vector<DuckTextureMatch>& matches, bool card_may_have_it,
                     GpuHdTextureImage* image) {
    DuckTexturePack& pack = *session.named;
    const Compositions::OnCard is_on_card = [](uint64_t key) {
        int width, height;
        return state.card && state.card->cached(key, state.generation, &width, &height) != 0;
    };
    const Composition* composition = session.compositions.find_or_make(
        query, matches, pack.config.replacement_scale_linear_filter,
        card_may_have_it ? is_on_card : nullptr, [&] {
            std::vector<TextureImage> parts;
            for (const DuckTextureMatch& match : matches) {
                parts.push_back(decoded(pack, match));
            }
            return parts;
        });
    if (!composition) {
        return false;
    }
    if (composition->image) {
        fill_pixels(image, composition->image);
    } else {
        image->width = composition->width;
        image->height = composition->height;
        image->stride = image->width * 4;
    }
    image->key = composition->key;
    image->origin_u = query.u_min;
    image->origin_v = query.v_min;
    image->texel_width = uint32_t(query.u_max - query.u_min + 1);
    image->texel_height = uint32_t(query.v_max - query.v_min + 1);
    image->kind = HD_IMAGE_COMPOSED;
    return true;
}

bool find_named(Session& session, const HdTextureDrawQuery& query, bool semi_transparent,
                bool card_may_have_it, GpuHdTextureImage* image) {
    const std::vector<DuckTextureMatch>* matches;
    if (duck_texture_pack_match_parts(*session.named, query, semi_transparent, &matches) != 1) {
        return false;
    }
    session.matched_draws++;
    const bool single =
        matches->size() == 1 &&
        matches->front().visible.contains({query.u_min, query.v_min, query.u_max, query.v_max});
    return single ? use_single(*session.named, matches->front(), card_may_have_it, image)
                  : use_composition(session, query, *matches, card_may_have_it, image);
}

int acquire_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4], uint32_t window,
                 bool semi_transparent, bool card_may_have_it, GpuHdTextureImage* image) {
    *image = {};
    Session* session = state.session.get();
    if (!session) {
        return 0;
    }
    session->draw_queries++;
    HdTextureDrawQuery query;
    if (!make_query(texpage, clut_x, clut_y, uv, window, &query)) {
        return 0;
    }
    offer_dump(*session, query, semi_transparent);
    if (!session->replacements || !(session->hashed ? find_hashed(*session, query, image)
                                                    : find_named(*session, query, semi_transparent,
                                                                 card_may_have_it, image))) {
        return 0;
    }
    image->generation = state.generation;
    session->ready_draws++;
    return 1;
}

std::vector<uint16_t> read_vram(int x, int y, int w, int h) {
    std::vector<uint16_t> words;
    words.reserve(size_t(w) * size_t(h));
    for (int row = 0; row < h; ++row) {
        const uint16_t* line = state.vram + size_t((y + row) & (VRAM_HEIGHT - 1)) * VRAM_WIDTH;
        for (int column = 0; column < w; ++column) {
            words.push_back(line[(x + column) & (VRAM_WIDTH - 1)]);
        }
    }
    return words;
}

bool fits_vram(int w, int h) {
    return w >= 1 && w <= VRAM_WIDTH && h >= 1 && h <= VRAM_HEIGHT;
}

constexpr int wrap_x(int x) {
    return x & (VRAM_WIDTH - 1);
}
constexpr int wrap_y(int y) {
    return y & (VRAM_HEIGHT - 1);
}

}  // namespace

// --- Session ---

int gpu_hd_textures_configure(const char* folder, int replacements, int dump, char* error,
                              int error_size) {
    copy_text(error, error_size, "");
    if (!folder || !*folder) {
        if (replacements || dump) {
            return refuse(error, error_size, "Select an external texture-pack directory.");
        }
        gpu_hd_textures_shutdown();
        return 1;
    }
    std::string message;
    try {
        const fs::path root = (fs::path(folder) / "").parent_path();  // without a slash at its end
        std::unique_ptr<Session> session =
            open_session(root.c_str(), replacements != 0, dump != 0, &message);
        if (!session || !replace_session(std::move(session), &message)) {
            return refuse(error, error_size, message);
        }
    } catch (const std::exception& failure) {
        return refuse(error, error_size, failure.what());
    }
    announce(*state.session);
    return 1;
}

int gpu_hd_textures_reload(char* error, int error_size) {
    if (!state.session) {
        return refuse(error, error_size, "No texture-pack session is active.");
    }
    const std::string root = state.session->root;
    return gpu_hd_textures_configure(root.c_str(), state.session->replacements, state.session->dump,
                                     error, error_size);
}

void gpu_hd_textures_shutdown() {
    if (!state.session) {
        return;
    }
    card_set_mode(0);
    std::string ignored;
    duck_texture_pack_flush_dumps(*state.session->named, &ignored);
    install(nullptr);
}

void gpu_hd_textures_set_dump_enabled(int on) {
    Session* session = state.session.get();
    if (!session || session->dump == (on != 0)) {
        return;
    }
    take_gpu_back("hd_set_dump");
    if (!on) {
        std::string error;
        if (!duck_texture_pack_flush_dumps(*session->named, &error)) {
            session->last_error = error;
            session->dump_failed = true;
            duck_texture_pack_reset_dump(*session->named);
            return;
        }
    } else if (!session->replacements) {
        reset_tracking(*session);  // nothing was followed meanwhile
    }
    card_set_mode(on || session->replacements);
    session->dump = on != 0;
    session->dump_failed = false;
}

void gpu_hd_textures_suppress_dumps(int on) {
    state.dumps_suppressed = on != 0;
}

int gpu_hd_textures_active() {
    return state.session && (state.session->replacements || state.session->dump);
}

int gpu_hd_textures_replacements_enabled() {
    return state.session && state.session->replacements;
}

int gpu_hd_textures_dump_enabled() {
    return state.session && state.session->dump;
}

void gpu_hd_textures_set_card(const GpuHdTextureCard* card) {
    state.card = card;
}

// --- What happens to VRAM ---

void gpu_hd_textures_reset_tracking() {
    if (state.session) {
        reset_tracking(*state.session);
    }
}

void gpu_hd_textures_bind_vram(const uint16_t* vram) {
    state.vram = vram;
}

void gpu_hd_textures_set_vram(const uint16_t* vram) {
    gpu_hd_textures_reset_tracking();
    state.vram = vram;
}

void gpu_hd_textures_invalidate(int x, int y, int width, int height) {
    Session* session = state.session.get();
    if (!session || width < 1 || height < 1) {
        return;
    }
    if (!fits_vram(width, height)) {
        return reset_tracking(*session);
    }
    if (session->hashed) {
        session->hashed->uploads.invalidate(wrap_x(x), wrap_y(y), width, height);
    }
    duck_texture_pack_invalidate(*session->named, wrap_x(x), wrap_y(y), width, height);
}

void gpu_hd_textures_begin_upload(int x, int y, int width, int height) {
    gpu_hd_textures_invalidate(x, y, width, height);
}

void gpu_hd_textures_track_upload(int x, int y, int width, int height, const uint16_t*) {
    Session* session = state.session.get();
    if (!session || !state.vram || !fits_vram(width, height)) {
        return;
    }
    if (width == VRAM_WIDTH && height == VRAM_HEIGHT) {
        return reset_tracking(*session);
    }
    x = wrap_x(x);
    y = wrap_y(y);
    if (session->hashed) {
        const std::vector<uint16_t> words = read_vram(x, y, width, height);
        const uint32_t hash = session->hashed->uploads.track(x, y, width, height, words.data());
        if (session->hashed->texture_hashes.count(hash)) {
            remember_resident(*session, {x, y, x + width - 1, y + height - 1});
        }
    }
    if (duck_texture_pack_track_upload(*session->named, x, y, width, height, state.vram)) {
        remember_resident(*session, session->named->uploads.back());
    }
}

void gpu_hd_textures_begin_copy(int source_x, int source_y, int x, int y, int width, int height) {
    Session* session = state.session.get();
    if (!session || !state.vram) {
        return;
    }
    session->copy_pending = false;
    if (!fits_vram(width, height)) {
        return reset_tracking(*session);
    }
    x = wrap_x(x);
    y = wrap_y(y);
    if (session->hashed) {
        session->hashed->uploads.invalidate(x, y, width, height);
    }
    session->copy_pending = duck_texture_pack_begin_copy(*session->named, wrap_x(source_x),
                                                         wrap_y(source_y), x, y, width, height);
    if (!session->copy_pending) {
        duck_texture_pack_invalidate(*session->named, x, y, width, height);
    }
}

void gpu_hd_textures_end_copy() {
    Session* session = state.session.get();
    if (!session || !state.vram || !std::exchange(session->copy_pending, false)) {
        return;
    }
    for (const DuckTexturePack::PendingCopy& copy : session->named->pending_copies) {
        if (state.card) {
            const PixelRect& area = copy.source;
            state.card->read_vram(area.x0, area.y0, area.width(), area.height());
        }
    }
    if (!duck_texture_pack_end_copy(*session->named, state.vram)) {
        reset_tracking(*session);
    }
}

void gpu_hd_textures_restage() {
    Session* session = state.session.get();
    if (!session) {
        return;
    }
    take_gpu_back("hd_restage");
    reset_tracking(*session);
    if (!state.vram) {
        return;
    }
    DuckTexturePack& named = *session->named;
    for (const PixelRect& area : session->resident) {
        const int width = area.width(), height = area.height();
        if (session->hashed) {
            const std::vector<uint16_t> words = read_vram(area.x0, area.y0, width, height);
            if (session->hashed->texture_hashes.count(
                    crc32_compute(words.data(), words.size() * 2))) {
                session->hashed->uploads.track(area.x0, area.y0, width, height, words.data());
            }
        } else if (WHOLE_VRAM.contains(area) &&
                   duck_texture_pack_replaces(named, duck_texture_hash_rect(state.vram, area)) &&
                   duck_texture_pack_track_upload(named, area.x0, area.y0, width, height,
                                                  state.vram)) {
            named.uploads.back().source->used = true;  // it is whole: nothing is to be joined to it
        }
    }
}

// --- Beside a save slot ---

namespace {

struct ResidencyHeader {
    uint32_t magic, version;
    uint32_t vram;  // CRC-32 of all of it
    uint32_t pack;  // its identity

    bool operator==(const ResidencyHeader&) const = default;
};

ResidencyHeader residency_header(const HdTexturePack& pack) {
    return {0x52444850, 2, crc32_compute(state.vram, VRAM_BYTES), pack.identity};  // "PHDR"
}

// For packs of named files the places of uploads are enough: what lies there tells by its own hash
// whether it is replaced.
struct Place {
    uint16_t x, y, w, h;
};
constexpr Place PLACES_MARK = {0x4850, 0x4E44, 1, 0};  // "PHDN", version

int save_places(const Session& session, uint8_t** block, size_t* size) {
    const size_t bytes = (session.resident.size() + 1) * sizeof(Place);
    if (session.resident.empty() || !(*block = static_cast<uint8_t*>(std::malloc(bytes)))) {
        return 0;
    }
    *size = bytes;
    uint8_t* out = *block;
    store_le(out, PLACES_MARK);
    for (const PixelRect& area : session.resident) {
        store_le(out += sizeof(Place), Place{uint16_t(area.x0), uint16_t(area.y0),
                                             uint16_t(area.width()), uint16_t(area.height())});
    }
    return 1;
}

int load_places(Session& session, const uint8_t* block, size_t size) {
    if (size % sizeof(Place) != 0 || size / sizeof(Place) > MOST_RESIDENT + 1 ||
        std::memcmp(block, &PLACES_MARK, sizeof(Place)) != 0) {
        return 0;
    }
    for (size_t at = sizeof(Place); at < size; at += sizeof(Place)) {
        const auto [x, y, w, h] = load_le<Place>(block + at);
        const PixelRect area = {x, y, x + w - 1, y + h - 1};
        if (!area.empty() && WHOLE_VRAM.contains(area)) {
            remember_resident(session, area);
        }
    }
    gpu_hd_textures_restage();
    return 1;
}

}  // namespace

int gpu_hd_textures_residency_save(uint8_t** block, size_t* size) {
    *block = nullptr;
    *size = 0;
    take_gpu_back("hd_residency");
    const Session* session = state.session.get();
    if (!session || !state.vram) {
        return 0;
    }
    if (!session->hashed) {
        return save_places(*session, block, size);
    }
    const std::vector<uint8_t> tracking = session->hashed->uploads.save();
    const ResidencyHeader header = residency_header(*session->hashed);
    auto* bytes = static_cast<uint8_t*>(std::malloc(sizeof header + tracking.size()));
    if (tracking.empty() || !bytes) {
        std::free(bytes);
        return 0;
    }
    store_le(bytes, header);
    std::copy(tracking.begin(), tracking.end(), bytes + sizeof header);
    *block = bytes;
    *size = sizeof header + tracking.size();
    return 1;
}

int gpu_hd_textures_residency_load(const uint8_t* block, size_t size) {
    take_gpu_back("hd_residency");
    Session* session = state.session.get();
    if (size < sizeof(ResidencyHeader) || !session || !state.vram) {
        return 0;
    }
    if (!session->hashed) {
        return load_places(*session, block, size);
    }
    return load_le<ResidencyHeader>(block) == residency_header(*session->hashed) &&
           session->hashed->uploads.load(block + sizeof(ResidencyHeader),
                                         size - sizeof(ResidencyHeader));
}

// --- Pictures for draws ---

void gpu_hd_textures_observe_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4],
                                  uint32_t texture_window, int semi_transparent) {
    Session* session = state.session.get();
    HdTextureDrawQuery query;
    if (session && session->dump && !session->dump_failed &&
        make_query(texpage, clut_x, clut_y, uv, texture_window, &query)) {
        session->draw_queries++;
        offer_dump(*session, query, semi_transparent != 0);
    }
}

int gpu_hd_textures_acquire_gl_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4],
                                    uint32_t texture_window, int semi_transparent,
                                    GpuHdTextureImage* image) {
    return acquire_draw(texpage, clut_x, clut_y, uv, texture_window, semi_transparent != 0, true,
                        image);
}

int gpu_hd_textures_acquire_draw(uint32_t texpage, int clut_x, int clut_y, const int uv[4],
                                 uint32_t texture_window, int semi_transparent,
                                 GpuHdTextureImage* image) {
    return acquire_draw(texpage, clut_x, clut_y, uv, texture_window, semi_transparent != 0, false,
                        image);
}

void gpu_hd_textures_release_image(GpuHdTextureImage* image) {
    if (image) {
        delete static_cast<TextureImage*>(image->lease);
        *image = {};
    }
}

void gpu_hd_textures_note_applied() {
    if (state.session) {
        state.session->applied_draws++;
    }
}

void gpu_hd_textures_note_gl_cache(int evicted) {
    if (state.session) {
        (evicted ? state.session->gl_evictions : state.session->gl_uploads)++;
    }
}

// --- Reports ---

void gpu_hd_textures_get_diag(GpuHdTexturesDiag* diag) {
    *diag = {};
    diag->root = diag->diagnostic = "";
    Session* session = state.session.get();
    if (!session) {
        return;
    }
    take_gpu_back("hd_diag");
    const DuckTexturePackInfo info = duck_texture_pack_get_info(*session->named);
    std::string text = info.diagnostic;
    if (!session->last_error.empty()) {
        text += (text.empty() ? "" : "; ") + session->last_error;
    }
    if (session->diagnostics.empty() || session->diagnostics.back() != text) {
        session->diagnostics.push_back(text);
    }
    const HdTexturePack* hashed = session->hashed.get();
    const Compositions::Counters& composed = session->compositions.counters();
    *diag = {
        .root = session->root.c_str(),
        .active = session->replacements || session->dump,
        .replacements = session->replacements,
        .dump = session->dump && !session->dump_failed,
        .format = hashed ? 1 : 2,
        .draw_queries = session->draw_queries,
        .matched_draws = session->matched_draws,
        .ready_draws = session->ready_draws,
        .applied_draws = session->applied_draws,
        .dumped_textures = session->named->dumped_textures,
        .replacement_count = hashed ? hashed->table.size() - hashed->ambiguous_count
                                    : session->named->entries.size(),
        .diagnostic = session->diagnostics.back().c_str(),
        .pending_dump_sources = info.pending_dump_sources,
        .composition_hits = composed.hits,
        .composition_builds = composed.builds,
        .composition_pixels = composed.pixels,
        .gl_uploads = session->gl_uploads,
        .gl_evictions = session->gl_evictions,
        .decoded_images = info.images.decoded,
        .decode_evictions = info.images.evictions,
        .decoded_bytes = info.images.bytes,
    };
}

int gpu_hd_textures_debug_uploads_at(int x, int y, char* text, int size) {
    copy_text(text, size, "");
    take_gpu_back("hd_diag");
    const Session* session = state.session.get();
    return session && session->hashed
               ? hd_texture_pack_debug_uploads_at(*session->hashed, x, y, text, size)
               : 0;
}
