// [[overlay]], [[plugin]] and [[derived_disc]]: payloads laid over the disc, code of the program
// that a package switches on, and whole images made with a delta file.
#include <algorithm>

#include "mods/manifest_reader.h"
#include "mods/manifest_values.h"
#include "mods/payloads.h"

namespace TessaruneV4 {

namespace {

void read_file_payload(const TomlTable& entry, const ModPackage& package, ModOverlay& overlay) {
    const std::string file = entry.required_text("file");
    demand(safe_archive_name(file), "overlay file path is unsafe");
    overlay.file = package.folder / file;
}

void read_resource_payload(const TomlTable& entry, const ModPackage& package, ModOverlay& overlay) {
    demand_format(package, 10, "resource overlays require format_version 10");
    overlay.resource = entry.required_text("resource");
    const ModResource* resource = find_resource(package, overlay.feature, overlay.resource);
    demand(resource && !resource->input_only && resource->format == "file" && resource->size > 0 &&
               valid_sha256_text(resource->sha256),
           "overlay requires a verified same-feature file resource");
    overlay.resource_offset = lenient_integer(entry, "resource_offset", 0);
    overlay.size = entry.required_integer("size");
    demand(overlay.resource_offset >= 0 && overlay.size > 0 &&
               overlay.resource_offset <= resource->size &&
               resource->size - overlay.resource_offset >= overlay.size,
           "overlay resource slice is out of bounds");
}

void check_file_payload(ModOverlay& overlay) {
    Payload payload;
    std::string reason;
    if (!load_payload(overlay.file, payload, &reason)) {
        throw std::runtime_error(reason);
    }
    demand(!payload.bytes.empty(), "overlay payload is empty");
    demand(payload.sha256 == overlay.sha256, "overlay payload checksum failed");
    overlay.size = int64_t(payload.bytes.size());
}

void read_feature_condition(const TomlTable& entry, const ModPackage& package,
                            ModOverlay& overlay) {
    if (!entry.has("when_feature")) {
        return;
    }
    demand_format(package, 4, "overlay when_feature requires format_version 4");
    const TomlTable when = entry.table("when_feature");
    refuse_unknown_fields(when, {"package", "feature", "enabled"},
                          "overlay when_feature has unknown field: ");
    overlay.has_when_feature = true;
    overlay.when_feature_package = when.required_text("package");
    overlay.when_feature_feature = when.required_text("feature");
    demand(when.is_boolean("enabled"), "overlay when_feature: 'enabled' must be true or false");
    overlay.when_feature_enabled = when.is_true("enabled");
    demand(valid_mod_id(overlay.when_feature_package) && valid_mod_id(overlay.when_feature_feature),
           "overlay when_feature references an invalid id");
}

ModOverlay read_overlay(const TomlTable& entry, const ModPackage& package, int64_t index) {
    ModOverlay overlay;
    overlay.feature = entry.required_text("feature");
    demand(find_feature(package, overlay.feature), "overlay references unknown feature");
    const std::string target = entry.required_text("target");
    demand(target == "disc_raw" || target == "disc_user",
           "overlay target must be disc_raw or disc_user");
    overlay.target = target == "disc_raw" ? ModPatchTarget::DISC_RAW : ModPatchTarget::DISC_USER;
    overlay.offset = entry.required_integer("offset");
    demand(overlay.offset >= 0, "overlay offset is negative");
    demand(entry.has("file") != entry.has("resource"),
           "overlay requires exactly one file or resource");
    if (entry.has("file")) {
        read_file_payload(entry, package, overlay);
    } else {
        read_resource_payload(entry, package, overlay);
    }
    overlay.sha256 = entry.required_text("sha256");
    overlay.expected_sha256 = entry.text("expected_sha256").value_or("");
    demand(valid_sha256_text(overlay.sha256) &&
               (overlay.expected_sha256.empty() || valid_sha256_text(overlay.expected_sha256)),
           "overlay hashes must be lowercase SHA-256");
    if (overlay.resource.empty()) {
        check_file_payload(overlay);
    } else {
        demand(!overlay.expected_sha256.empty(), "resource overlay requires expected_sha256");
    }
    demand(overlay.offset <= INT64_MAX - overlay.size, "overlay range overflows");
    overlay.order = lenient_integer(entry, "order", index);
    overlay.conditions = read_conditions(entry, package, overlay.feature, "overlay");
    read_feature_condition(entry, package, overlay);
    return overlay;
}

}  // namespace

void read_manifest_overlays(const TomlTable& manifest, ModPackage& package) {
    if (!manifest.has("overlay")) {
        return;
    }
    demand(!package.is_legacy(), "disc overlays require explicit [[feature]] ownership");
    for (const TomlTable& entry : manifest.tables("overlay")) {
        package.overlays.push_back(read_overlay(entry, package, int64_t(package.overlays.size())));
    }
    demand(package.overlays.empty() ||
               std::all_of(package.targets.begin(), package.targets.end(),
                           [](const ModTarget& t) { return valid_sha256_text(t.disc_sha256); }),
           "feature disc overlays require an exact disc_sha256 on every [[target]]");
}

void read_manifest_plugins(const TomlTable& manifest, ModPackage& package) {
    if (!manifest.has("plugin")) {
        return;
    }
    demand(!package.is_legacy(), "plugins require explicit [[feature]] ownership");
    demand_format(package, 5, "plugins require format_version 5");
    for (const TomlTable& entry : manifest.tables("plugin")) {
        ModPlugin plugin;
        plugin.feature = entry.required_text("feature");
        demand(find_feature(package, plugin.feature), "plugin references unknown feature");
        plugin.id = entry.required_text("id");
        demand(valid_mod_id(plugin.id), "invalid plugin id");
        plugin.order = lenient_integer(entry, "order", int64_t(package.plugins.size()));
        const std::string netplay = lenient_text(entry, "netplay");
        plugin.local_view = netplay == "local_view";
        plugin.input = netplay == "input";
        plugin.host_output = netplay == "host_output";
        plugin.host_only = netplay == "host_only";
        demand(netplay.empty() || plugin.local_view || plugin.input || plugin.host_output ||
                   plugin.host_only,
               "plugin netplay must be \"local_view\", \"input\", \"host_output\" or "
               "\"host_only\"");
        demand(!plugin.host_only || package.format_version >= 11,
               "plugin netplay = \"host_only\" requires format_version 11");
        plugin.conditions = read_conditions(entry, package, plugin.feature, "plugin");
        package.plugins.push_back(plugin);
    }
}

void read_manifest_derived_discs(const TomlTable& manifest, ModPackage& package) {
    if (!manifest.has("derived_disc")) {
        return;
    }
    demand(package.is_legacy(),
           "derived_disc is a legacy conversion artifact and may not be used by feature-style "
           "packages");
    for (const TomlTable& entry : manifest.tables("derived_disc")) {
        ModDerivedDisc disc;
        disc.kind = lenient_text(entry, "kind", "vcdiff");
        const std::string patch = entry.required_text("patch");
        disc.patch_sha256 = entry.required_text("patch_sha256");
        disc.output_size = entry.required_integer("output_size");
        disc.output_sha256 = entry.required_text("output_sha256");
        demand(disc.kind == "vcdiff", "derived_disc kind must be vcdiff");
        demand(safe_archive_name(patch), "derived_disc patch path is unsafe");
        demand(valid_sha256_text(disc.patch_sha256) && valid_sha256_text(disc.output_sha256),
               "derived_disc hashes must be lowercase SHA-256");
        demand(disc.output_size >= 1, "derived_disc output_size must be positive");
        disc.conditions = read_conditions(entry, package, package.features[0].id, "derived_disc");
        disc.patch = package.folder / patch;
        std::error_code code;
        if (!std::filesystem::is_regular_file(disc.patch, code)) {
            throw std::runtime_error("derived_disc patch asset is missing: " + patch);
        }
        package.derived_discs.push_back(disc);
    }
}

}  // namespace TessaruneV4
