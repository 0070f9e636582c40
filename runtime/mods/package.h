// One version of a mod package, as its manifest.toml declares it: plain records that the manifest
// reader fills, in manifest order, and that nobody changes afterwards. Option values are texts
// everywhere: "true" or "false", the value of a choice, or a canonical decimal number.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace TessaruneV4 {

enum class ModChannel : int32_t { STABLE, EXPERIMENTAL, DEVELOPER };
enum class ModPackageOrigin : int32_t {
    BUNDLED,   // ships with the program and cannot be removed
    INSTALLED  // by the player
};

// What an entry depends on: it applies only while each option of its own feature has this value.
using ModConditions = std::map<std::string, std::string>;

struct ModAuthorLink {
    std::string name;
    std::string url;
};

// A game that the package is made for. Digests may be empty: any.
struct ModTarget {
    std::string game_id;  // "*": every game
    std::string exe_sha256;
    std::string disc_sha256;
};

// Another package that must be active, in a version that fits ("*", "1.2.0", ">=1.2.0", "^1.2.0").
struct ModRequirement {
    std::string id;
    std::string version;
};

// ---- Features and their options ---------------------------------------------------------------

// What the player switches on and off. A package without features of its own has a single one, the
// legacy feature, which owns everything and is switched together with the package.
struct ModFeature {
    std::string id;
    std::string name;
    std::string author;
    std::string description;
    std::string group = "General";
    ModChannel channel = ModChannel::STABLE;
    bool default_enabled = false;
    bool hidden = false;
    bool legacy = false;
    bool quick = false;      // listed among the quick mods unless the player says otherwise
    bool host_only = false;  // nothing but plugins that no match ever notices
    bool vsync_off = false;  // vsync is off while the feature is on
};

enum class ModOptionType : int32_t { BOOLEAN, CHOICE, INTEGER };

struct ModChoice {
    std::string value;
    std::string label;
};

struct ModOption {
    std::string feature;
    std::string id;
    std::string label;
    std::string description;
    std::string group = "General";
    ModOptionType type = ModOptionType::BOOLEAN;
    std::string default_value;
    int64_t min = 0;
    int64_t max = 0;
    int64_t step = 1;
    std::vector<ModChoice> choices;
    std::string disabled_by;  // a boolean option of the feature that greys this one out
};

// A file or folder that a feature needs and that the player picks, or that a preparer makes.
struct ModResource {
    std::string feature;
    ModConditions conditions;
    std::string id;
    std::string label;
    std::string description;
    std::string file_patterns;
    std::string file_description;
    std::string texture_game_id;  // not empty: a folder with a texture pack for this game
    std::string format = "file";  // or directory, folder, psx-disc, psx-mode2, n64-rom
    bool required = false;
    int64_t size = 0;           // of verified media, in bytes
    std::string sha256;         // of verified media; empty: anything goes
    std::string shared_source;  // several resources share one path under this id
    bool input_only = false;    // only the package's preparer reads it
    bool hidden = false;
    std::string default_path;  // inside the package; used while nothing is bound

    bool is_folder() const { return format == "folder" || format == "directory"; }
};

enum class ModConstraintKind : int32_t { ORDERED_INTEGER, REQUIRES_FEATURE };

// Binds options or features of one package together.
struct ModConstraint {
    std::string feature;
    ModConstraintKind kind = ModConstraintKind::ORDERED_INTEGER;
    bool nonincreasing = false;        // ORDERED_INTEGER: from high to low
    std::vector<std::string> options;  // ORDERED_INTEGER
    std::string requires_feature;      // REQUIRES_FEATURE, with an option's value or without
    std::string requires_option;
    std::string requires_value;
};

// A feature of another package that must be on while this one is.
struct ModFeatureRequirement {
    std::string feature;
    std::string package;
    std::string version = "*";
    std::string requires_feature;
    ModConditions conditions;
};

// ---- What a package changes -------------------------------------------------------------------

enum class ModPatchTarget : int32_t {
    MAIN_EXE,  // guest address in the game's executable
    DISC_RAW,  // byte offset in the disc seen as sectors of 2352 bytes
    DISC_USER  // the same for the 2048 bytes of user data of each sector
};

enum class ModValueEncoding : int32_t {
    U8,
    U16LE,
    U32LE,
    MIPS_LUI_ORI_U32  // the two immediates of an instruction pair that loads a constant
};

enum class ModIntegerPredicateOp : int32_t { EQ, NE, LT, LE, GT, GE };

// A piece of a patch: literal bytes, or the value of an option.
struct ModPatchField {
    int64_t offset = 0;  // inside the guarded bytes
    std::vector<uint8_t> replace;
    std::string option;
    ModValueEncoding encoding = ModValueEncoding::U8;
    int64_t addend = 0;
};

// A guarded write: `expected` must be found there, or nothing is written. The new bytes are one of
// `replace`, the value of `replace_option`, or `fields`.
struct ModPatch {
    std::string feature;
    ModPatchTarget target = ModPatchTarget::MAIN_EXE;
    int64_t address = 0;
    std::vector<uint8_t> expected;
    std::vector<uint8_t> replace;
    std::string replace_option;
    ModValueEncoding replace_encoding = ModValueEncoding::U8;
    int64_t replace_offset = 0;
    int64_t replace_addend = 0;
    bool omit_when_default = false;
    ModConditions conditions;
    bool has_when_integer = false;
    std::string when_integer_option;
    ModIntegerPredicateOp when_integer_op = ModIntegerPredicateOp::EQ;
    int64_t when_integer_value = 0;
    std::vector<ModPatchField> fields;
    int64_t order = 0;
};

// A range of the disc that a payload replaces: a file of the package or a part of a resource.
struct ModOverlay {
    std::string feature;
    ModPatchTarget target = ModPatchTarget::DISC_RAW;  // never MAIN_EXE
    int64_t offset = 0;
    std::filesystem::path file;
    std::string resource;
    int64_t resource_offset = 0;
    std::string sha256;           // of the payload
    std::string expected_sha256;  // of the bytes that it replaces; empty: not checked
    int64_t size = 0;
    ModConditions conditions;
    bool has_when_feature = false;  // applies only while another package's feature is in this state
    std::string when_feature_package;
    std::string when_feature_feature;
    bool when_feature_enabled = true;
    int64_t order = 0;
};

// Switches on a plugin that is compiled into the program. At most one of the flags is set.
struct ModPlugin {
    std::string feature;
    std::string id;
    ModConditions conditions;
    int64_t order = 0;
    bool local_view = false;
    bool input = false;
    bool host_output = false;
    bool host_only = false;
};

// A whole disc image, made from the player's disc with a delta file. Legacy packages only.
struct ModDerivedDisc {
    std::string kind;  // "vcdiff"
    std::filesystem::path patch;
    std::string patch_sha256;
    int64_t output_size = 0;
    std::string output_sha256;
    ModConditions conditions;
};

struct ModPackage {
    int32_t format_version = 0;
    std::string id;
    std::string version;
    std::string name;
    std::string author;
    std::vector<ModAuthorLink> author_links;
    std::string description;
    std::string license;
    std::string source_name;
    std::string source_url;
    std::string resolver = "declarative";  // or "builtin:" and the id of a compiled-in resolver
    std::string prepare;                   // id of the media preparer; empty: none
    std::string save_compatibility = "shared";  // or "isolated": save states of its own
    ModChannel channel = ModChannel::STABLE;
    ModPackageOrigin origin =
        ModPackageOrigin::INSTALLED;   // set by the catalog, as is the next one
    std::vector<std::string> remarks;  // what its manifest has and nobody reads
    bool overrides_bundled = false;    // the player's copy of a package that also ships
    std::filesystem::path folder;      // of the manifest
    std::vector<ModTarget> targets;
    std::vector<ModRequirement> dependencies;
    std::vector<std::string> conflicts;  // package ids
    std::vector<ModFeature> features;
    std::vector<ModOption> options;
    std::vector<ModConstraint> constraints;
    std::vector<ModFeatureRequirement> requirements;
    std::vector<ModPatch> patches;
    std::vector<ModOverlay> overlays;
    std::vector<ModPlugin> plugins;
    std::vector<ModResource> resources;
    std::vector<ModDerivedDisc> derived_discs;

    // Switched as a whole: it has only the legacy feature.
    bool is_legacy() const { return features.size() == 1 && features[0].legacy; }
};

// A catalog may be read again while a plan still names its packages.
using ModPackageRef = std::shared_ptr<const ModPackage>;

// The first one with these ids, or null.
const ModFeature* find_feature(const ModPackage& package, std::string_view feature);
const ModOption* find_option(const ModPackage& package, std::string_view feature,
                             std::string_view option);
const ModResource* find_resource(const ModPackage& package, std::string_view feature,
                                 std::string_view resource);

// What a player knows it by: the package's name, behind the feature's where it has several.
std::string mod_title(const ModPackage& package, std::string_view feature);

}  // namespace TessaruneV4
