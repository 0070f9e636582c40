#include "mods/plan_install.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <optional>

#include "cdrom/disc_image.h"
#include "debug/launch_timing.h"
#include "mods/disc_files.h"
#include "mods/manifest_values.h"
#include "mods/mod_hooks.h"
#include "mods/payloads.h"
#include "mods/plugin_calls.h"
#include "mods/texture_install.h"
#include "support/ascii.h"
#include "support/checksums.h"
#include "support/child_process.h"
#include "support/file_reader.h"
#include "support/replace_file.h"

namespace fs = std::filesystem;

// Everything that can be checked before the game starts is checked first; only then does the plan
// replace the old one, in steps that cannot fail. Code and data in memory are changed later, when
// the game's executable has been loaded (plan_apply.cpp).

namespace TessaruneV4 {

namespace {

constexpr uint32_t RAW_BYTES = 2352, USER_BYTES = 2048, USER_DATA_IN_RAW = 24;

bool refuse(std::string* error, const std::string& reason) {
    runtime_mods().last_error = reason;
    return mod_failure(error, reason);
}

// ---- The player's disc --------------------------------------------------------------------------

// The file that a CUE sheet names first; any other image itself. Empty with a reason.
fs::path raw_image_path(std::string& reason) {
    const fs::path& disc = runtime_mods().base_disc_path;
    if (!equal_ignoring_case(disc.extension().string(), ".cue")) {
        return disc;
    }
    std::ifstream sheet(disc);
    if (!sheet) {
        reason = "cannot open disc CUE: " + disc.string();
        return {};
    }
    const auto skip_blanks = [](std::string_view& text) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    };
    for (std::string line; std::getline(sheet, line);) {
        std::string_view rest = line;
        skip_blanks(rest);
        if (rest.size() < 4 || !equal_ignoring_case(rest.substr(0, 4), "FILE")) {
            continue;
        }
        rest.remove_prefix(4);
        skip_blanks(rest);
        const bool quoted = rest.starts_with('"');
        rest.remove_prefix(quoted);
        const size_t end = rest.find_first_of(quoted ? "\"" : " \t\r");
        if (rest.empty() || (quoted && end == std::string_view::npos)) {
            continue;
        }
        return (disc.parent_path() / rest.substr(0, end)).lexically_normal();
    }
    reason = "disc CUE has no source file: " + disc.string();
    return {};
}

// Hashes what an overlay is about to cover; false with the reason.
class StockRange {
  public:
    StockRange(const ModResolution::Overlay& overlay)
        : raw_(overlay.target == ModPatchTarget::DISC_RAW),
          sector_bytes_(raw_ ? RAW_BYTES : USER_BYTES),
          begin_(overlay.offset),
          end_(overlay.offset + overlay.data.size()) {
        psx_sha256_init(&sha_);
    }

    std::string digest() {
        uint8_t bytes[PSX_SHA256_BYTES];
        psx_sha256_final(&sha_, bytes);
        return psx_sha256_text(bytes);
    }

    bool hash(std::string& reason) {
        const fs::path& disc = runtime_mods().base_disc_path;
        return equal_ignoring_case(disc.extension().string(), ".chd") ? hash_chd(disc, reason)
                                                                      : hash_file(disc, reason);
    }

  private:
    bool hash_chd(const fs::path& path, std::string& reason) {
        PS1::ISOReader disc;
        if (!disc.Open(path)) {
            reason = "cannot open stock CHD range: " + path.string();
            return false;
        }
        return for_pieces([&](uint64_t position, uint32_t length) {
            const uint64_t lba = position / sector_bytes_;
            if (lba >= disc.GetSectorCount()) {
                reason = "overlay expected range exceeds stock CHD";
                return false;
            }
            uint8_t sector[RAW_BYTES];
            if (!(raw_ ? disc.ReadRawSector(uint32_t(lba), sector)
                       : disc.ReadSector(uint32_t(lba), sector))) {
                reason = "cannot decode stock CHD overlay range";
                return false;
            }
            psx_sha256_update(&sha_, sector + position % sector_bytes_, length);
            return true;
        });
    }

    bool hash_file(const fs::path& disc, std::string& reason) {
        const fs::path path = raw_image_path(reason);
        if (path.empty()) {
            return false;
        }
        const FileReader file(path);
        if (!file.is_open()) {
            reason = "cannot open stock image range: " + path.string();
            return false;
        }
        bool stores_raw = raw_;
        if (!raw_ && !PS1::ISOReader::FirstFileIsRaw(disc, &stores_raw)) {
            reason = "cannot determine stock image sector geometry: " + disc.string();
            return false;
        }
        return for_pieces([&](uint64_t position, uint32_t length) {
            const uint64_t offset =
                !raw_ && stores_raw
                    ? position / USER_BYTES * RAW_BYTES + USER_DATA_IN_RAW + position % USER_BYTES
                    : position;
            if (offset + length > file.size()) {
                reason = "overlay expected range exceeds stock image";
                return false;
            }
            uint8_t bytes[RAW_BYTES];
            if (!file.read_at(offset, bytes, length)) {
                reason = "cannot read stock image overlay range";
                return false;
            }
            psx_sha256_update(&sha_, bytes, length);
            return true;
        });
    }

    // The range in pieces that lie in one sector each.
    template <typename Piece>
    bool for_pieces(Piece piece) {
        for (uint64_t position = begin_; position < end_;) {
            const uint64_t next =
                std::min(end_, (position / sector_bytes_ + 1) * uint64_t(sector_bytes_));
            if (!piece(position, uint32_t(next - position))) {
                return false;
            }
            position = next;
        }
        return true;
    }

    const bool raw_;
    const uint32_t sector_bytes_;
    const uint64_t begin_, end_;
    PsxSha256 sha_;
};

bool overlays_fit_disc(const ModResolution& plan, std::string* error) {
    HostLaunchTimingScope timing(HostLaunchStage::OVERLAY_VERIFY);
    for (const ModResolution::Overlay& overlay : plan.overlays) {
        if (overlay.expected_sha256.empty()) {
            continue;
        }
        StockRange range(overlay);
        std::string reason;
        if (!range.hash(reason)) {
            return refuse(error, reason);
        }
        if (range.digest() != overlay.expected_sha256) {
            return refuse(error, overlay.package + "/" + overlay.feature +
                                     ": stock overlay range checksum failed");
        }
    }
    timing.mark_ok();
    return true;
}

// ---- Derived discs ------------------------------------------------------------------------------

bool valid_cached_disc(const fs::path& path, const ModResolution::DerivedDisc& disc) {
    std::error_code error;
    return fs::is_regular_file(path, error) && fs::file_size(path, error) == disc.output_size &&
           !error;
}

bool run_xdelta_decode(const fs::path& decoder, const fs::path& source, const fs::path& patch,
                       const fs::path& output, std::string& reason) {
    const ChildProcess child = {
        .arguments = {decoder, "-f", "-n", "-d", "-s", source, patch, output}};
    std::string start_error;
    const int status = run_child(child, {}, &start_error);
    if (status != 0) {
        reason =
            status < 0 ? "cannot start trusted xdelta3 decoder" : "trusted xdelta3 decoder failed";
    }
    return status == 0;
}

bool has_digest(const fs::path& file, const std::string& expected) {
    uint8_t digest[PSX_SHA256_BYTES];
    return psx_sha256_file(file, digest) == 0 && psx_sha256_text(digest) == expected;
}

// The image must be on the disk before its name is: from then on only its size is looked at.
void flush(const fs::path& file) {
    if (const int fd = open(file.c_str(), O_RDONLY | O_CLOEXEC); fd >= 0) {
        fsync(fd);
        close(fd);
    }
}

// The tracks of the player's sheet go on behind the derived data, so a sheet of one file gets a
// copy that names the derived image. Empty: the image is mounted by itself.
std::optional<std::string> sheet_for(const fs::path& image, const fs::path& source) {
    const fs::path& sheet = runtime_mods().base_disc_path;
    if (sheet == source) {
        return std::nullopt;
    }
    std::ifstream lines(sheet);
    std::string text;
    int files = 0;
    for (std::string line; std::getline(lines, line);) {
        const size_t start = line.find_first_not_of(" \t");
        if (start != std::string::npos && equal_ignoring_case(line.substr(start, 4), "FILE")) {
            ++files;
            line = "FILE \"" + image.filename().string() + "\" BINARY";
        }
        text += line + "\n";
    }
    return files == 1 ? std::optional(text) : std::nullopt;
}

// Decodes into `image` by way of a file beside it.
bool build_derived_disc(const ModResolution::DerivedDisc& disc, const fs::path& image,
                        std::string& reason) {
    const fs::path root = runtime_mods().package_manager.root;
    std::error_code code;
    fs::create_directories(image.parent_path(), code);
    if (code) {
        reason = "cannot create derived-disc cache: " + code.message();
        return false;
    }
    const char* named = std::getenv("TESSARUNE_XDELTA3");
    const fs::path decoder = named && *named ? fs::path(named) : root.parent_path() / "xdelta3";
    if (!fs::is_regular_file(decoder, code)) {
        reason =
            "this mod needs the trusted xdelta3 decoder, but it is missing: " + decoder.string();
        return false;
    }
    const fs::path source = raw_image_path(reason);
    if (source.empty()) {
        return false;
    }
    fs::path made = image;
    made.replace_extension(".tmp." + std::to_string(getpid()));
    fs::remove(made, code);
    std::printf("tessarune: building derived disc for %s...\n", disc.package.c_str());
    std::fflush(stdout);
    if (run_xdelta_decode(decoder, source, disc.patch, made, reason)) {
        if (!valid_cached_disc(made, disc)) {
            reason = disc.package + ": derived disc has the wrong output size";
        } else if (!has_digest(made, disc.output_sha256)) {
            reason = disc.package + ": derived disc checksum failed";
        }
    }
    if (reason.empty()) {
        flush(made);
        fs::rename(made, image, code);
        if (code) {
            reason = "cannot publish derived-disc cache: " + code.message();
        }
    }
    if (!reason.empty()) {
        fs::remove(made, code);
        return false;
    }
    std::printf("tessarune: cached derived disc %s\n", image.c_str());
    return true;
}

// The image that the plan boots in place of the player's disc; empty when it needs none.
bool make_derived_disc(const ModResolution& plan, fs::path& image, std::string* error) {
    HostLaunchTimingScope timing(HostLaunchStage::DERIVED_DISC);
    if (!plan.derived_discs.empty()) {
        const ModResolution::DerivedDisc& disc = plan.derived_discs.front();
        if (!has_digest(disc.patch, disc.patch_sha256)) {
            return refuse(error, disc.package + ": derived-disc patch checksum failed");
        }
        image = runtime_mods().package_manager.root / "cache" / (plan.fingerprint + ".bin");
        std::string reason;
        if (!valid_cached_disc(image, disc) && !build_derived_disc(disc, image, reason)) {
            return refuse(error, reason);
        }
        if (const auto sheet = sheet_for(image, raw_image_path(reason))) {
            image.replace_extension(".cue");
            if (!replace_file(image, *sheet, &reason)) {
                return refuse(error, "cannot publish derived-disc cache: " + reason);
            }
        }
    }
    timing.mark_ok();
    return true;
}

// ---- Other checks -------------------------------------------------------------------------------

bool texture_packs_ready(const ModResolution& plan, std::string* error) {
    for (const ModResolution::Plugin& plugin : plan.plugins) {
        const ModPackageRef package =
            plugin.plugin_id == "psx.hd-textures"
                ? runtime_mods().package_manager.selected_package(plugin.package)
                : nullptr;
        std::string reason;
        if (package && !texture_install_check(*package, plugin.feature, &reason, true)) {
            return refuse(error, reason);
        }
    }
    return true;
}

bool fits_match(const ModResolution& plan, std::string* error) {
    std::string reason;
    return (netplay_resources_verified(plan.resources, &reason) &&
            mod_runtime_verify_session_plan_fp(&reason)) ||
           refuse(error, reason);
}

bool save_selection(std::string* error) {
    HostLaunchTimingScope timing(HostLaunchStage::SAVE_STATE);
    std::string reason;
    if (!runtime_mods().package_manager.save_state(&reason)) {
        return refuse(error, reason);
    }
    timing.mark_ok();
    return true;
}

std::string joined(const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) {
        text += (text.empty() ? "" : "\n") + line;
    }
    return text;
}

// From here on nothing fails.
void put_in_force(ModResolution plan, const fs::path& image) {
    RuntimeMods& mods = runtime_mods();
    clear_disc_requests();
    clear_function_entry_hooks();
    clear_function_replacements();
    clear_disc_changes();
    clear_live_options();
    mods.committed_plan = std::move(plan);
    mods.plan_committed = true;
    mods.effective_disc_path = image;
    mods.disc_overlay_disabled = false;
    mods.main_writes_applied = mods.main_writes_rejected = false;
    g_psx_mod_dispatch_hooks = mods.committed_plan.ok;  // until the executable is patched
    HostLaunchTimingScope timing(HostLaunchStage::BUILD_DISC_INDEX);
    build_disc_index();
    timing.mark_ok();
    release_unused_payloads();
}

}  // namespace

bool install_plan(ModResolution plan, bool persist, bool for_match, std::string* error) {
    RuntimeMods& mods = runtime_mods();
    mods.preview_plan = plan;
    for (const ModResolution::ImplicitFeature& feature : plan.implicit_features) {
        std::printf("tessarune: mod feature %s/%s activated implicitly (required by %s/%s)\n",
                    feature.package.c_str(), feature.feature.c_str(),
                    feature.required_by_package.c_str(), feature.required_by_feature.c_str());
    }
    if (!plan.ok) {
        return refuse(error, joined(plan.errors));
    }
    fs::path image;
    if (!texture_packs_ready(plan, error) || (for_match && !fits_match(plan, error)) ||
        !overlays_fit_disc(plan, error) || !make_derived_disc(plan, image, error) ||
        !preparation_continues(1, "Content ready", error) || (persist && !save_selection(error))) {
        return false;
    }
    put_in_force(std::move(plan), image);
    mods.last_error.clear();
    return true;
}

void drop_plan() {
    put_in_force({}, {});
    runtime_mods().preview_plan = {};
    runtime_mods().disc_patches_enabled = false;
    runtime_mods().own_view_only = false;
    runtime_mods().last_error.clear();
}

}  // namespace TessaruneV4
