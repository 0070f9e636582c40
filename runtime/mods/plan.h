// What a selection of mods comes to for one game, one executable and one disc: every change as
// data, checked against the others. The package manager makes plans; the mod runtime commits one
// at the start of a session and applies it. Copies share payloads, media and package records.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "mods/package.h"
#include "mods/selection.h"
#include "mods/shared_bytes.h"

namespace TessaruneV4 {

// Why the player doesn't get what was chosen. The launcher, the log and the message on the screen
// all tell these.
struct ModProblem {
    enum class Effect {
        NOTICE,        // nothing that is switched on suffers
        DEFAULT_USED,  // in place of a stored value
        LEFT_OUT       // the feature is off in this plan
    };
    std::string package;
    std::string feature = {};  // empty: all of the package
    std::string reason;        // in a player's words, to stand behind the name of the mod
    std::string detail;        // with every id, for the log and for matches
    // What the sides disagree about: "requirement:PACKAGE/FEATURE", "plugin:ID", or a byte such as
    // "disc_user:0x9c40-0x9c41".
    std::string code = {};
    std::string related_package = {};
    std::string related_feature = {};
    Effect effect = Effect::LEFT_OUT;
};
using ModProblems = std::vector<ModProblem>;

struct ModResolution {
    // A guarded write. Dense: `replacement` is as long as `expected`. Sparse: only `fields` are
    // written, in order of their offsets; the other bytes of `expected` are just looked at.
    struct Write {
        struct Field {
            uint64_t offset = 0;  // from `address`
            std::vector<uint8_t> bytes;
            bool operator==(const Field&) const = default;
        };
        ModPatchTarget target = ModPatchTarget::MAIN_EXE;
        uint64_t address = 0;
        std::vector<uint8_t> expected;
        std::vector<uint8_t> replacement;
        std::vector<Field> fields;
        std::string package;
        std::string feature;
    };

    struct Overlay {
        ModPatchTarget target = ModPatchTarget::DISC_RAW;
        uint64_t offset = 0;
        SharedBytes data;
        std::string sha256;
        std::string expected_sha256;  // of the disc's own bytes there; empty: not checked
        std::string package;
        std::string feature;
    };

    struct DerivedDisc {
        std::string kind;
        std::filesystem::path patch;
        std::string patch_sha256;
        uint64_t output_size = 0;
        std::string output_sha256;
        std::string package;
    };

    struct Plugin {
        std::string plugin_id;
        std::string package;
        std::string feature;
        bool local_view = false;
        bool input = false;
        bool host_output = false;
        bool host_only = false;
    };

    struct Resource {
        std::string package;
        std::string feature;
        std::string resource_id;
        std::filesystem::path path;
        std::string format;
        std::string sha256;
        SharedBytes bytes;  // only of verified media
    };

    // On only because another package's feature needs it.
    struct ImplicitFeature {
        std::string package;
        std::string feature;
        std::string required_by_package;
        std::string required_by_feature;
    };

    bool ok = false;                 // false: nothing but the last two lists is filled
    std::string fingerprint;         // 64 hexadecimal digits: equal plans for equal discs
    std::string states_fingerprint;  // what its own saved states are named after; empty: none
    std::vector<std::string> former_states_fingerprints;  // in earlier versions, oldest first
    std::vector<ModPackageRef> packages;                  // each after those that it depends on
    std::vector<Write> writes;  // in the order in which they are applied, like the next
    std::vector<Overlay> overlays;
    std::vector<DerivedDisc> derived_discs;  // at most one
    std::vector<Plugin> plugins;             // each id once
    std::vector<Resource> resources;
    ModSelections selections;  // with everything that packages require of each other
    std::vector<ImplicitFeature> implicit_features;
    ModProblems problems;

    // Adds a problem of a feature, whose ids come before the detail.
    void report(const std::string& package, const std::string& feature, const std::string& reason,
                const std::string& detail) {
        problems.push_back({package, feature, reason, package + "/" + feature + ": " + detail});
    }
};

}  // namespace TessaruneV4
