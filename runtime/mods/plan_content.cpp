// What a plan takes from files: payloads laid over the disc, verified media, and the files and
// folders that features are bound to. And the plugins, which are there already.
#include <algorithm>

#include "mods/donor_media.h"
#include "mods/manifest_values.h"
#include "mods/package_manager.h"
#include "mods/payloads.h"
#include "mods/plan_building.h"
#include "mods/plugin_registry.h"

namespace TessaruneV4 {

namespace {

void report(ModResolution& plan, const ModPackage& package, const std::string& feature,
            const std::string& reason, const std::string& detail) {
    plan.problems.push_back(
        {package.id, feature, reason, package.id + "/" + feature + ": " + detail});
}

template <typename Entry>
void sort_by_order(std::vector<const Entry*>& entries) {
    std::stable_sort(entries.begin(), entries.end(),
                     [](const Entry* a, const Entry* b) { return a->order < b->order; });
}

// Proven media of a resource; nothing, with the reason, when they cannot be had.
SharedBytes load_media(const PlanContext& context, const ModPackage& package,
                       const ModResource& resource, std::string& reason) {
    const std::filesystem::path path = effective_resource_path(
        package, context.selection_of(package.id), resource.feature, resource.id, {});
    SharedBytes bytes;
    load_mod_media(path, resource.format, uint64_t(resource.size), resource.sha256, &bytes,
                   &reason);
    return bytes;
}

// An overlay may depend on a feature of another package being on, or off.
bool other_feature_fits(const PlanContext& context, const ModOverlay& overlay) {
    if (!overlay.has_when_feature) {
        return true;
    }
    const auto other = context.active.find(overlay.when_feature_package);
    const bool enabled =
        other != context.active.end() &&
        feature_enabled_under(*other->second, context.selection_of(overlay.when_feature_package),
                              overlay.when_feature_feature);
    return enabled == overlay.when_feature_enabled;
}

bool load_overlay(const PlanContext& context, const ModPackage& package, const ModOverlay& overlay,
                  Payload& payload, std::string& reason) {
    if (overlay.resource.empty()) {
        return load_payload(overlay.file, payload, &reason);
    }
    const ModResource* resource = find_resource(package, overlay.feature, overlay.resource);
    const SharedBytes media =
        resource ? load_media(context, package, *resource, reason) : SharedBytes();
    const uint64_t offset = uint64_t(overlay.resource_offset), size = uint64_t(overlay.size);
    if (!media || offset > media.size() || media.size() - offset < size) {
        if (reason.empty()) {
            reason = "overlay resource is unavailable or out of bounds";
        }
        return false;
    }
    payload.bytes = media.slice(size_t(offset), size_t(size));
    payload.sha256 = part_sha256(resource->sha256, payload.bytes, offset);
    return true;
}

}  // namespace

void build_overlays(const PlanContext& context, const ModPackage& package, ModResolution& plan) {
    const ModSelection& selection = context.selection_of(package.id);
    const bool skip_media = context.skip_prepared_media && !package.prepare.empty();
    std::vector<const ModOverlay*> overlays;
    for (const ModOverlay& overlay : package.overlays) {
        if (!(skip_media && !overlay.resource.empty()) &&
            entry_applies(package, selection, overlay) && other_feature_fits(context, overlay)) {
            overlays.push_back(&overlay);
        }
    }
    sort_by_order(overlays);
    for (const ModOverlay* overlay : overlays) {
        Payload payload;
        std::string reason;
        if (load_overlay(context, package, *overlay, payload, reason) &&
            (payload.bytes.size() != uint64_t(overlay->size) ||
             payload.sha256 != overlay->sha256)) {
            reason = "overlay payload changed after installation";
        }
        if (!reason.empty()) {
            report(plan, package, overlay->feature, "one of its files is missing or damaged",
                   reason);
            continue;
        }
        plan.overlays.push_back({overlay->target, uint64_t(overlay->offset), payload.bytes,
                                 overlay->sha256, overlay->expected_sha256, package.id,
                                 overlay->feature});
    }
}

void build_plugins(const PlanContext& context, const ModPackage& package, ModResolution& plan) {
    const ModSelection& selection = context.selection_of(package.id);
    std::vector<const ModPlugin*> plugins;
    for (const ModPlugin& plugin : package.plugins) {
        if (entry_applies(package, selection, plugin)) {
            plugins.push_back(&plugin);
        }
    }
    sort_by_order(plugins);
    for (const ModPlugin* plugin : plugins) {
        if (!mod_plugin_registered(plugin->id)) {
            report(plan, package, plugin->feature, "needs a newer version of this program",
                   "trusted plugin is unavailable: " + plugin->id);
            continue;
        }
        plan.plugins.push_back({plugin->id, package.id, plugin->feature, plugin->local_view,
                                plugin->input, plugin->host_output, plugin->host_only});
    }
}

void build_resources(const PlanContext& context, const ModPackage& package, ModResolution& plan) {
    if (context.skip_prepared_media && !package.prepare.empty()) {
        return;
    }
    const ModSelection& selection = context.selection_of(package.id);
    for (const ModResource& declared : package.resources) {
        if (declared.input_only || !entry_applies(package, selection, declared)) {
            continue;
        }
        ModResolution::Resource resource{
            package.id,
            declared.feature,
            declared.id,
            effective_resource_path(package, selection, declared.feature, declared.id,
                                    context.manager.generated_resource_default(
                                        package.id, declared.feature, declared.id)),
            declared.format,
            declared.sha256,
            {}};
        if (resource.path.empty()) {
            if (declared.required) {
                report(plan, package, declared.feature, "choose its file first: " + declared.label,
                       "required resource not selected: " + declared.id);
            }
            continue;
        }
        if (!declared.sha256.empty()) {
            std::string reason;
            resource.bytes = load_media(context, package, declared, reason);
            if (!resource.bytes) {
                report(plan, package, declared.feature, declared.label + ": " + reason,
                       declared.id + ": " + reason);
                continue;
            }
        }
        plan.resources.push_back(std::move(resource));
    }
}

}  // namespace TessaruneV4
