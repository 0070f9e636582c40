// From the catalog and the selection to a plan: which packages take part, whether they may be used
// together, in which order they come, and what each contributes.
#include <algorithm>

#include "mods/content_providers.h"
#include "mods/manifest_values.h"
#include "mods/package_manager.h"
#include "mods/plan_building.h"

namespace TessaruneV4 {

namespace {

using ActivePackages = std::map<std::string, ModPackageRef>;

constexpr std::string_view BUILTIN = "builtin:";

void check_relations(const ActivePackages& active, const ModPackage& package,
                     std::vector<std::string>& errors) {
    for (const ModRequirement& dependency : package.dependencies) {
        const auto found = active.find(dependency.id);
        if (found == active.end()) {
            errors.push_back(package.id + " requires enabled package " + dependency.id);
        } else if (!version_satisfies(found->second->version, dependency.version)) {
            errors.push_back(package.id + " requires " + dependency.id + " " + dependency.version);
        }
    }
    for (const std::string& other : package.conflicts) {
        if (active.contains(other)) {
            errors.push_back(package.id + " conflicts with " + other);
        }
    }
}

// The values that the selection stores for a feature; null when it is off or has none.
const std::map<std::string, std::string>* stored_values(const ModPackage& package,
                                                        const ModSelection& selection,
                                                        const std::string& feature) {
    const ModFeature* declared = find_feature(package, feature);
    if (!declared || !feature_enabled_under(package, selection, feature)) {
        return nullptr;
    }
    const auto stored = selection.features.find(feature);
    return declared->legacy                     ? &selection.values
           : stored != selection.features.end() ? &stored->second.values
                                                : nullptr;
}

void check_selection(const ModPackage& package, const ModSelection& selection,
                     std::vector<std::string>& errors) {
    std::string feature, reason;
    if (!package_constraints_satisfied(package, selection, &feature, &reason)) {
        errors.push_back(package.id + "/" + feature + ": " + reason);
    }
    for (const ModOption& option : package.options) {
        const auto* values = stored_values(package, selection, option.feature);
        const auto value =
            values ? values->find(option.id) : std::map<std::string, std::string>::const_iterator();
        if (values && value != values->end() && !valid_option_value(option, value->second)) {
            errors.push_back(package.id + "/" + option.feature + ": invalid value for " +
                             option.id);
        }
    }
}

void check_resolver(const ModPackage& package, std::vector<std::string>& errors) {
    if (package.resolver.starts_with(BUILTIN)) {
        const std::string id = package.resolver.substr(BUILTIN.size());
        if (!mod_builtin_resolver(id)) {
            errors.push_back(package.id + ": built-in resolver is unavailable: " + id);
        }
    }
}

// Each package after those that it depends on, else by id.
class DependencyOrder {
  public:
    DependencyOrder(const ActivePackages& active, ModResolution& plan)
        : active_(active), plan_(plan) {
        for (const auto& [id, package] : active) {
            visit(id);
        }
    }

  private:
    enum class Visit { NONE, VISITING, DONE };

    void visit(const std::string& id) {
        Visit& state = visits_[id];
        if (state == Visit::VISITING) {
            plan_.errors.push_back("dependency cycle includes " + id);
        }
        if (state != Visit::NONE) {
            return;
        }
        state = Visit::VISITING;
        const ModPackageRef& package = active_.at(id);
        std::vector<std::string> needed;
        for (const ModRequirement& dependency : package->dependencies) {
            if (active_.contains(dependency.id)) {
                needed.push_back(dependency.id);
            }
        }
        std::sort(needed.begin(), needed.end());
        for (const std::string& dependency : needed) {
            visit(dependency);
        }
        state = Visit::DONE;
        plan_.packages.push_back(package);
    }

    const ActivePackages& active_;
    ModResolution& plan_;
    std::map<std::string, Visit> visits_;
};

void build_package(const PlanContext& context, const ModPackage& package, ModResolution& plan) {
    if (!package.resolver.starts_with(BUILTIN)) {
        build_derived_discs(context, package, plan);
        build_writes(context, package, plan);
    } else if (const ModBuiltinResolver* resolver =
                   mod_builtin_resolver(package.resolver.substr(BUILTIN.size()))) {
        const ModBuiltinResolverContext shared{&context.active, &context.selections};
        if (!(*resolver)(package, context.selection_of(package.id), shared, plan.writes,
                         plan.errors) &&
            plan.errors.empty()) {
            plan.errors.push_back(package.id + ": built-in resolver failed");
        }
    }
    build_overlays(context, package, plan);
    build_plugins(context, package, plan);
    build_resources(context, package, plan);
}

// A plan with errors changes nothing, but still tells what is wrong.
ModResolution refused(ModResolution plan) {
    ModResolution report;
    report.diagnostics = std::move(plan.diagnostics);
    report.implicit_features = std::move(plan.implicit_features);
    report.errors = std::move(plan.errors);
    return report;
}

}  // namespace

bool package_is_for(const ModPackage& package, const std::string& game_id,
                    const std::string& exe_sha256, const std::string* disc_sha256) {
    const auto fits = [](const std::string& wanted, const std::string& actual) {
        return wanted.empty() || wanted == actual;
    };
    return std::any_of(package.targets.begin(), package.targets.end(), [&](const ModTarget& t) {
        return (t.game_id == "*" || t.game_id == game_id) && fits(t.exe_sha256, exe_sha256) &&
               (!disc_sha256 || fits(t.disc_sha256, *disc_sha256));
    });
}

const ModSelection& PlanContext::selection_of(const std::string& package) const {
    static const ModSelection NONE;
    const auto found = selections.find(package);
    return found == selections.end() ? NONE : found->second;
}

ModResolution ModPackageManager::resolve(const std::string& game_id, const std::string& exe_sha256,
                                         const std::string& disc_sha256,
                                         bool skip_prepared_media) const {
    ModResolution plan;
    ModSelections effective =
        effective_selections(&plan.implicit_features, &plan.diagnostics, &plan.errors);
    ActivePackages active;
    const bool any_disc = skip_prepared_media && disc_sha256.empty();  // none is chosen yet
    const PlanContext context{*this, active, effective, skip_prepared_media};

    for (const auto& [id, versions] : catalog) {
        const ModSelection& selection = context.selection_of(id);
        const ModPackageRef package = find_selected(versions, selection);
        if (!package) {
            if (effective.contains(id)) {
                plan.errors.push_back("selected package/version is not installed: " + id);
            }
            continue;
        }
        if (std::none_of(package->features.begin(), package->features.end(),
                         [&](const ModFeature& feature) {
                             return feature_enabled_under(*package, selection, feature.id);
                         })) {
            continue;
        }
        if (package_is_for(*package, game_id, exe_sha256, any_disc ? nullptr : &disc_sha256)) {
            active[id] = package;
        }
    }
    for (const auto& [id, package] : active) {
        check_relations(active, *package, plan.errors);
        check_selection(*package, context.selection_of(id), plan.errors);
        check_resolver(*package, plan.errors);
    }
    DependencyOrder(active, plan);
    if (!plan.errors.empty()) {
        return refused(std::move(plan));
    }
    for (const ModPackageRef& package : plan.packages) {
        build_package(context, *package, plan);
    }
    check_plan_conflicts(plan);
    if (!plan.errors.empty()) {
        return refused(std::move(plan));
    }
    plan.fingerprint = plan_fingerprint(context, plan, disc_sha256);
    plan.selections = std::move(effective);
    plan.ok = true;
    return plan;
}

}  // namespace TessaruneV4
