#include "app/disc_choice.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <tuple>

#include "app/launch_state.h"
#include "app/notices.h"
#include "app/runtime_paths.h"
#include "cdrom/disc_identity.h"
#include "cdrom/disc_path.h"
#include "netplay/session_control.h"
#include "support/ascii.h"
#include "support/checksums.h"

namespace fs = std::filesystem;

namespace TessaruneV4 {

namespace {

bool contains(const std::vector<std::string>& list, const std::string& text) {
    return std::find(list.begin(), list.end(), text) != list.end();
}

bool read_volume(PS1::ISOReader& disc, const fs::path& path) {
    static const uint8_t volume[] = {1, 'C', 'D', '0', '0', '1', 1};
    uint8_t sector[2048];
    return !path.empty() && disc.Open(path) && disc.ReadSector(16, sector) &&
           std::equal(std::begin(volume), std::end(volume), sector);
}

// A CHD holds the disc compressed, so its file's digest says nothing about the content.
bool decoded_sha256(const fs::path& image, uint8_t digest[PSX_SHA256_BYTES], std::string& error) {
    PS1::ISOReader disc;
    if (!disc.Open(image)) {
        error = "cannot decode image fingerprint: " + image.string();
        return false;
    }
    PsxSha256 hash;
    psx_sha256_init(&hash);
    uint8_t sector[2352];
    for (uint32_t lba = 0; lba < disc.GetSectorCount(); ++lba) {
        if (!disc.ReadRawSector(lba, sector)) {
            error = "cannot finish decoding image fingerprint: " + image.string();
            return false;
        }
        psx_sha256_update(&hash, sector, sizeof sector);
    }
    psx_sha256_final(&hash, digest);
    return true;
}

bool file_sha256(const fs::path& file, uint8_t digest[PSX_SHA256_BYTES], std::string& error) {
    const int result = psx_sha256_file(file, digest);
    if (result != 0) {
        error =
            (result == 1 ? "cannot fingerprint image: " : "cannot finish fingerprinting image: ") +
            file.string();
    }
    return result == 0;
}

}  // namespace

RequiredDisc& required_disc() {
    static RequiredDisc required;
    return required;
}

bool disc_content_sha256(const fs::path& disc, std::string* digest, std::string* error) {
    digest->clear();
    if (disc.empty()) {
        return true;
    }
    const DiscPathResolution resolved = resolve_disc_path(disc);
    const bool compressed = equal_ignoring_case(resolved.mount.extension().string(), ".chd");
    const fs::path& file = compressed ? resolved.mount : resolved.data;

    // One start asks up to five times for the digest of the same 700 MB, also from the launcher's
    // job thread.
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    using Identity = std::tuple<fs::path, uintmax_t, fs::file_time_type>;
    static std::map<Identity, std::string> known;
    std::error_code size_error, time_error;
    const Identity identity(file, fs::file_size(file, size_error),
                            fs::last_write_time(file, time_error));
    if (const auto found = known.find(identity); found != known.end()) {
        *digest = found->second;
        return true;
    }
    uint8_t bytes[PSX_SHA256_BYTES];
    std::string reason;
    if (!(compressed ? decoded_sha256(file, bytes, reason) : file_sha256(file, bytes, reason))) {
        if (error) {
            *error = reason;
        }
        return false;
    }
    *digest = psx_sha256_text(bytes);
    if (!size_error && !time_error) {
        known[identity] = *digest;
    }
    return true;
}

bool required_disc_content_matches(const fs::path& disc, const RequiredDisc& required,
                                   std::string* message) {
    const auto refuse = [message](const std::string& text) {
        if (message) {
            *message = text;
        }
        return false;
    };
    if (!required.layout_fingerprints.empty()) {
        PS1::ISOReader reader;
        if (!read_volume(reader, disc.empty() ? disc : resolve_disc_path(disc).mount)) {
            return refuse(
                "Cannot verify the required original disc layout. Select the original supported "
                "disc image.");
        }
        if (!contains(required.layout_fingerprints, disc_toc_fingerprint(reader))) {
            return refuse(
                "Unsupported disc layout. Use the original disc and track layout; apply changes "
                "through Mods.");
        }
    }
    if (!required.content_sha256.empty()) {
        std::string digest, error;
        if (disc.empty() || !disc_content_sha256(disc, &digest, &error)) {
            return refuse("Cannot verify the required original disc. " +
                          (error.empty() ? "Select the original supported disc image." : error));
        }
        if (!contains(required.content_sha256, digest)) {
            return refuse(
                "Unsupported disc image. Use the verified original disc; apply changes through "
                "Mods. Disc SHA-256: " +
                digest);
        }
    }
    return true;
}

bool required_original_disc_matches(const fs::path& disc, std::string* message) {
    return required_disc_content_matches(disc, required_disc(), message);
}

}  // namespace TessaruneV4

using TessaruneV4::DiscIdentity;
using TessaruneV4::resolve_disc_path;

namespace {

// The game's configured disc may be relative to the program or to a folder above it.
fs::path configured_disc(const LaunchState& launch) {
    if (launch.disc.empty()) {
        return {};
    }
    const fs::path found = resolve_existing_runtime_path(launch.disc.string(), launch.program());
    return resolve_disc_path(found.empty() ? launch.disc : found).mount;
}

}  // namespace

fs::path resolve_selected_disc(const std::vector<std::string>& set, int number,
                               const fs::path& selected) {
    if (set.size() < 2 || number < 1 || number > std::ssize(set)) {
        return selected;
    }
    const fs::path disc = set[size_t(number) - 1];
    return !selected.empty() && disc_rule_key(selected) == disc_rule_key(disc) ? selected : disc;
}

int roster_index_for_disc(const std::vector<std::string>& set, const fs::path& disc) {
    const auto found = std::find_if(set.begin(), set.end(), [&disc](const std::string& entry) {
        return disc_rule_key(entry) == disc_rule_key(disc);
    });
    return disc.empty() || found == set.end() ? -1 : int(found - set.begin());
}

fs::path normalize_disc_path_for_launch(const fs::path& path) {
    return resolve_disc_path(path).mount;
}

fs::path resolve_persisted_disc_path(const fs::path& path, const fs::path& folder) {
    return path.empty() ? path : resolve_disc_path(TessaruneV4::host_resolve(folder, path)).mount;
}

bool validate_disc_for_launch(const fs::path& disc, const std::string& game_id) {
    std::string message;
    if (!TessaruneV4::required_original_disc_matches(disc, &message)) {
        std::fprintf(stderr, "tessarune: %s\n", message.c_str());
        return false;
    }
    const std::string serial = expected_serial_for_disc(disc, game_id);
    const DiscIdentity identity = TessaruneV4::identify_disc(disc, serial);
    if (!identity.opened) {
        show_notice(Notice::Warning, "Disc Image Not Found",
                    identity.reason + "\n\nSelected path:\n" + disc.string());
        return false;
    }
    const bool right_game = serial.empty() || identity.id_matches;
    if (!identity.has_iso_volume || !right_game) {
        const std::string reason =
            !identity.reason.empty() || !identity.has_iso_volume
                ? identity.reason
                : fmt::format(
                      "The disc header is readable, but it does not contain the expected "
                      "game ID {} in the early disc metadata.",
                      ascii_upper(serial));
        show_notice(
            Notice::Warning, "Disc Image Warning",
            reason +
                "\n\nThis may be the wrong game or a corrupt image. The runtime will try to "
                "run it anyway.");
    }
    return true;
}

fs::path choose_disc(const LaunchState& launch) {
    const char* program = launch.program();
    const auto usable = [&launch](const fs::path& disc) {
        return !disc.empty() && path_exists(disc) && validate_disc_for_launch(disc, launch.game.id);
    };
    // A disc from the command line is what the player wants: no other takes its place.
    if (!launch.options.disc.empty()) {
        const fs::path disc = resolve_disc_path(launch.options.disc).mount;
        return validate_disc_for_launch(disc, launch.game.id) ? disc : fs::path();
    }
    if (const fs::path disc = configured_disc(launch); usable(disc)) {
        return disc;
    }
    const fs::path last = resolve_persisted_disc_path(read_cached_path(program, disc_side_file),
                                                      exe_dir_from_argv(program));
    if (usable(last)) {
        return last;
    }
    print_missing_file_help(
        fmt::format("Select {} disc image (.cue / .bin / .img / .iso / .car / .chd)",
                    launch.game.name),
        "--disc");
    return {};
}
