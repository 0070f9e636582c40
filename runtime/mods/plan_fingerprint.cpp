// The fingerprint of a plan: SHA-256 over a text with one line for everything that the plan changes
// or depends on. Machines of a match compare it, and isolated save states belong to it, so the text
// must never change for the same plan. What only the host sees is left out.
#include <charconv>

#include "mods/manifest_values.h"
#include "mods/plan_building.h"

namespace TessaruneV4 {

namespace {

void append_number(std::string& text, uint64_t value, int base) {
    char digits[20];
    text.append(digits, std::to_chars(digits, std::end(digits), value, base).ptr);
}

void append_bytes(std::string& text, const std::vector<uint8_t>& bytes) {
    constexpr const char* DIGITS = "0123456789abcdef";
    for (const uint8_t byte : bytes) {
        text += DIGITS[byte >> 4];
        text += DIGITS[byte & 15];
    }
}

void append_owner(std::string& text, const std::string& package, const std::string& feature) {
    text += ":" + package + ":" + feature + "\n";
}

void append_package(std::string& text, const ModPackage& package, const ModSelection& selection) {
    bool all_host_only = true;
    for (const ModFeature& feature : package.features) {
        all_host_only &= feature.host_only;
    }
    if (all_host_only) {
        return;
    }
    text += package.id + "@" + package.version + "\n";
    for (const ModFeature& feature : package.features) {
        if (feature.host_only) {
            continue;
        }
        const bool enabled = feature_enabled_under(package, selection, feature.id);
        text += "feature:" + feature.id + "=" + (enabled ? "enabled" : "disabled") + "\n";
        for (const ModOption& option : package.options) {
            if (option.feature == feature.id) {
                text += "feature:" + feature.id + ":" + option.id + "=" +
                        effective_option_value(package, selection, feature.id, option.id) + "\n";
            }
        }
    }
}

void append_write(std::string& text, const ModResolution::Write& write) {
    const bool sparse = !write.fields.empty();
    text += sparse ? "sparse_" : "";
    text += mod_patch_target_name(write.target);
    text += "@";
    append_number(text, write.address, 16);
    text += sparse ? ":guard=" : ":";
    append_bytes(text, write.expected);
    if (sparse) {
        text += ":owned=";
        for (const ModResolution::Write::Field& field : write.fields) {
            append_number(text, field.offset, 16);
            text += "=";
            append_bytes(text, field.bytes);
            text += ",";
        }
    } else {
        text += ">";
        append_bytes(text, write.replacement);
    }
    append_owner(text, write.package, write.feature);
}

void append_resource(std::string& text, const ModResolution::Resource& resource) {
    text +=
        "resource:" + resource.package + ":" + resource.feature + ":" + resource.resource_id + "=";
    if (resource.bytes) {
        text += resource.format + ":";
        append_number(text, resource.bytes.size(), 10);
        text += ":" + resource.sha256 + "\n";
    } else {
        text += resource.path.string() + "\n";
    }
}

}  // namespace

std::string plan_fingerprint(const PlanContext& context, const ModResolution& plan,
                             const std::string& disc_sha256) {
    std::string text = "source_disc=" + disc_sha256 + "\n";
    for (const ModPackageRef& package : plan.packages) {
        append_package(text, *package, context.selection_of(package->id));
    }
    for (const ModResolution::Write& write : plan.writes) {
        append_write(text, write);
    }
    for (const ModResolution::Overlay& overlay : plan.overlays) {
        text += std::string(mod_patch_target_name(overlay.target)) + "_overlay@";
        append_number(text, overlay.offset, 16);
        text += ":" + overlay.sha256 + ":" + overlay.expected_sha256;
        append_owner(text, overlay.package, overlay.feature);
    }
    for (const ModResolution::DerivedDisc& disc : plan.derived_discs) {
        text += "derived_disc:" + disc.kind + ":" + disc.patch_sha256 + ":";
        append_number(text, disc.output_size, 10);
        text += ":" + disc.output_sha256 + ":" + disc.package + "\n";
    }
    for (const ModResolution::Plugin& plugin : plan.plugins) {
        if (!plugin.host_only) {
            text += "plugin:" + plugin.plugin_id;
            append_owner(text, plugin.package, plugin.feature);
        }
    }
    for (const ModResolution::Resource& resource : plan.resources) {
        append_resource(text, resource);
    }
    return fingerprint_text(text);
}

}  // namespace TessaruneV4
