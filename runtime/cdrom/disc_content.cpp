#include "cdrom/disc_content.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <tuple>

#include "cdrom/disc_identity.h"
#include "cdrom/disc_path.h"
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
