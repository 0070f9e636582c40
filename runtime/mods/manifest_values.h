// The rules for texts that mods are made of: ids, versions, names of files inside a package, bytes
// in hexadecimal, option values. The manifest reader, the installer and the selection must agree on
// them. No state; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "mods/package.h"
#include "support/file_reader.h"

namespace TessaruneV4 {

constexpr int64_t MOST_DISC_SECTORS = 450000;  // more than 99 minutes do not fit
constexpr int64_t MOST_DISC_BYTES = MOST_DISC_SECTORS * 2352;

// 1 to 96 of a-z, 0-9, '.', '_' and '-', with no dot at either end.
bool valid_mod_id(std::string_view text);

struct SemanticVersion {
    int64_t major = 0;
    int64_t minor = 0;
    int64_t patch = 0;
    std::string prerelease;
    bool ok = false;  // false: not a version
};

// Also refuses what could not be the name of a folder.
SemanticVersion parse_semver(std::string_view text);

// Below 0 when `a` is older. Texts that are no versions compare as texts.
int compare_semver(std::string_view a, std::string_view b);

bool valid_web_url(std::string_view text);      // http or https
bool valid_sha256_text(std::string_view text);  // 64 lower-case hexadecimal digits
bool safe_archive_name(std::string_view name);  // relative, and never outside its folder

// Blanks and underscores may separate digits.
bool parse_hex_bytes(std::string_view text, std::vector<uint8_t>& bytes);

bool parse_value_encoding(std::string_view text, ModValueEncoding& encoding);
size_t value_encoding_width(ModValueEncoding encoding);  // bytes
int64_t value_encoding_max(ModValueEncoding encoding);

// Only the form in which the number would be written: no '+', no leading zeros, no blanks.
bool parse_canonical_int64(std::string_view text, int64_t& value);

bool valid_option_value(const ModOption& option, std::string_view value);

// Files of at most 256 MiB, opened or read whole.
bool open_mod_file(const std::filesystem::path& path, FileReader& file, std::string* error);
bool read_file(const std::filesystem::path& path, std::vector<uint8_t>& bytes, std::string* error);

std::string fingerprint_text(std::string_view text);  // SHA-256

const char* mod_channel_name(ModChannel channel);
bool mod_channel_from_name(std::string_view name, ModChannel& channel);
const char* mod_patch_target_name(ModPatchTarget target);

// For readers that give up at the first fault.
template <typename Text>
void demand(bool holds, const Text& reason) {
    if (!holds) {
        throw std::runtime_error(reason);
    }
}

// Writes the reason where somebody asked for it; always false.
bool mod_failure(std::string* error, std::string reason);

}  // namespace TessaruneV4
