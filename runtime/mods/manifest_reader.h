// The sections of manifest.toml, read one after the other: each step may look up what the steps
// before it found. They throw std::exception with a text for the player; the first fault ends the
// reading. For the files of this folder only.
#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "mods/manifest_values.h"
#include "mods/package.h"
#include "support/toml_keys.h"

namespace TessaruneV4 {

void read_manifest_patches(const TomlTable& manifest, ModPackage& package);
void read_manifest_overlays(const TomlTable& manifest, ModPackage& package);
void read_manifest_plugins(const TomlTable& manifest, ModPackage& package);
void read_manifest_derived_discs(const TomlTable& manifest, ModPackage& package);

// ---- Which keys there are ----

struct ManifestKey {
    enum class Kind { TEXT, INTEGER, BOOLEAN, TEXTS, TABLE, TABLES, ANY };
    std::string_view section;  // "": the manifest itself; "option.choice": inside [[option]]
    std::string_view key;
    Kind kind;
    int since;  // format_version
};

std::span<const ManifestKey> manifest_keys();  // mods/bundled/README.md explains them
const char* manifest_kind_name(ManifestKey::Kind kind);

// What nobody reads, with its line. It does no harm, but its author meant something. Ends after the
// first twenty.
std::vector<std::string> check_manifest_keys(const TomlTable& manifest);

// ---- Shared by all sections ----

// Throws again what a step threw, with the line of the table's key, or of the table, before it;
// what names a line already stays as it is.
[[noreturn]] void fail_in_line(const TomlTable& table, const char* key,
                               const std::exception& fault);

template <typename Step>
void told_with_line(const TomlTable& table, const char* key, Step step) {
    try {
        step();
    } catch (const std::exception& fault) {
        fail_in_line(table, key, fault);
    }
}

// Features, options and the like are looked up by name all the time, and listed for the player.
constexpr size_t MOST_IN_SECTION = 1000;

// Reads each [[section]] of the manifest.
template <typename Read>
void read_entries(const TomlTable& manifest, const char* section, Read read,
                  size_t most = MOST_IN_SECTION) {
    demand(manifest.array_size(section) <= most,
           "more than " + std::to_string(most) + " entries in " + section);
    for (const TomlTable& entry : manifest.tables(section)) {
        told_with_line(entry, "", [&] { read(entry); });
    }
}

inline void demand_format(const ModPackage& package, int version, const char* message) {
    demand(package.format_version >= version, message);
}

// Values of any other type count as absent.
std::string lenient_text(const TomlTable& table, const char* key, const char* fallback = "");
int64_t lenient_integer(const TomlTable& table, const char* key, int64_t fallback);

// The feature that an entry belongs to; the legacy feature owns all entries of its package.
std::string owning_feature(const TomlTable& entry, const ModPackage& package);

// The integer option of this feature, or null.
const ModOption* find_integer_option(const ModPackage& package, std::string_view feature,
                                     std::string_view option);

// `when_option` with `when_value`, and the table `when`. `kind` begins the messages.
ModConditions read_conditions(const TomlTable& entry, const ModPackage& package,
                              const std::string& feature, const std::string& kind);

// `message` is followed by the name of the field.
void refuse_unknown_fields(const TomlTable& table, std::initializer_list<std::string_view> known,
                           const char* message);

}  // namespace TessaruneV4
