// The mod packages in one folder and the player's selection of them. The launcher and plugins
// change the selection here; the mod runtime asks for the plan that follows from it.
//
//   bundled/ID/VERSION/    packages that ship with the program
//   installed/ID/VERSION/  packages that the player installed
//   .staging/              archives while they are unpacked
//   state.toml             the selection
//
// A plain value: copies are cheap, since they share the package records. Whoever holds one
// serialises the calls on it. Operations that can fail return false and write the reason into
// `error`, which may be null.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "mods/content_providers.h"
#include "mods/package.h"
#include "mods/plan.h"
#include "mods/selection.h"

namespace TessaruneV4 {

using ModPlanCheck = std::function<void(ModResolution& plan)>;

// What the player chose.
struct ModChoices {
    // May name packages, versions and features that are not installed; they are kept.
    ModSelections selections;

    // The player's own choice of what the quick list shows, by "PACKAGE/FEATURE".
    std::map<std::string, bool> quick_mods;

    // One file or folder for every resource that names this shared source.
    std::map<std::string, std::filesystem::path> sources;

    bool operator==(const ModChoices&) const = default;
};

class ModPackageManager : public ModChoices {
  public:
    explicit ModPackageManager(std::filesystem::path mods_root = {}) : root(std::move(mods_root)) {}

    ModCatalog catalog;

    // Folders that the runtime offers for (package, feature, resource); never saved.
    std::map<std::tuple<std::string, std::string, std::string>, std::filesystem::path>
        generated_resource_defaults;

    std::filesystem::path root;
    bool developer_mode = false;  // keep features of the developer channel
    std::vector<std::string> excluded_package_ids;
    ModProblems scan_problems;  // of packages that cannot be read

    ModChoices kept;            // what state.toml said when it was last read or written
    std::string state_problem;  // what was wrong with it; what could be read counts all the same
    bool state_partly_read = false;  // only some entries are lost

    // ---- The folder ----

    // Forgets the catalog and the selection of the old folder.
    void set_root(std::filesystem::path mods_root);
    std::filesystem::path installed_root() const { return root / "installed"; }

    // Reads all manifests again. Bad packages are problems, and the scan goes on. False when there
    // may be packages in a folder that cannot be read.
    bool scan();

    // Unpacks an archive as a new version of its package; an installed version is never replaced.
    bool install_archive(const std::filesystem::path& archive, std::string* id,
                         std::string* version, std::string* error);
    void remove_leftovers() const;  // of installations that were killed
    bool remove_version(const std::string& package, const std::string& version, std::string* error);

    // Writes what has changed here. What other programs have changed meanwhile holds from then on.
    bool save_state(std::string* error);
    bool load_state(std::string* error);  // true also without a file

    // `package` is complete only on success.
    static bool read_manifest(const std::filesystem::path& manifest, ModPackage& package,
                              std::string* error);

    // ---- The selection ----

    // The selected version, or the newest where that one is not installed; null without any.
    ModPackageRef selected_package(const std::string& package) const;
    std::vector<ModPackageRef> selected_packages() const;  // of every package, by id
    const ModFeature* selected_feature(const std::string& package,
                                       const std::string& feature) const;
    const ModSelection& selection_of(const std::string& package) const {
        return TessaruneV4::selection_of(selections, package);
    }

    bool feature_enabled(const std::string& package, const std::string& feature) const;
    bool feature_implicitly_enabled(const std::string& package, const std::string& feature) const;
    std::string feature_option_value(const std::string& package, const std::string& feature,
                                     const std::string& option) const;
    std::string feature_option_value(const ModResolution& plan, const std::string& package,
                                     const std::string& feature, const std::string& option) const;
    std::vector<std::string> dormant_selections() const;  // packages that are not installed

    // Changes in memory: `save_state` keeps them. A change that breaks a rule of the package
    // changes nothing.
    bool set_enabled(const std::string& package, bool enabled, std::string* error);
    bool select_version(const std::string& package, const std::string& version, std::string* error);
    bool set_option(const std::string& package, const std::string& option, const std::string& value,
                    std::string* error);
    bool set_feature_enabled(const std::string& package, const std::string& feature, bool enabled,
                             std::string* error);
    // The same for whoever lists features: a legacy package is switched as a whole.
    bool switch_feature(const std::string& package, const std::string& feature, bool enabled,
                        std::string* error);
    bool set_feature_option(const std::string& package, const std::string& feature,
                            const std::string& option, const std::string& value,
                            std::string* error);
    bool set_feature_resource_path(const std::string& package, const std::string& feature,
                                   const std::string& resource, const std::filesystem::path& path,
                                   std::string* error);

    bool quick_visible(const std::string& package, const std::string& feature) const;
    bool set_quick_visible(const std::string& package, const std::string& feature, bool visible,
                           std::string* error);  // saves at once

    // ---- Files and folders that features need ----

    std::filesystem::path feature_resource_path(const std::string& package,
                                                const std::string& feature,
                                                const std::string& resource) const;
    bool feature_resource_active(const std::string& package, const std::string& feature,
                                 const std::string& resource) const;
    bool set_generated_feature_resource_default(const std::string& package,
                                                const std::string& feature,
                                                const std::string& resource,
                                                const std::filesystem::path& relative,
                                                std::string* error);
    std::filesystem::path generated_resource_default(const std::string& package,
                                                     const std::string& feature,
                                                     const std::string& resource) const;

    // Runs the media preparers of all enabled features and binds what they made; each that fails is
    // a problem. `secondary`: the preparers' second step instead of the first. False: canceled.
    bool prepare_resources(const std::string& game_id, const std::filesystem::path& disc,
                           const std::filesystem::path& cache_dir, ModProblems& problems,
                           bool secondary, const ModPrepareProgress& progress, std::string* error);

    // ---- The plan ----

    // The selection with every feature that another package's feature requires. Fills the lists
    // that are given.
    ModSelections effective_selections(std::vector<ModResolution::ImplicitFeature>* implicit,
                                       ModProblems* problems) const;

    // Stored values and versions of active features in whose place the default is used.
    ModProblems replaced_choices() const;

    // All or nothing, as matches need it: with any problem there is no plan. Packages that are made
    // for other games take no part. `skip_prepared_media`: for a preview, leave out what a media
    // preparer has yet to make, and take any disc while `disc_sha256` is empty.
    ModResolution resolve(const std::string& game_id, const std::string& exe_sha256,
                          const std::string& disc_sha256, bool skip_prepared_media) const;

    // For the player's own game: there is always a plan. Whatever is at fault stays out, with
    // everything that needs it, and the plan's problems say so. `check` holds the plan against more
    // than the packages tell, and adds to its problems; it may be empty. Features of `known` stay
    // out from the start.
    ModResolution resolve_sound_part(const std::string& game_id, const std::string& exe_sha256,
                                     const std::string& disc_sha256, bool skip_prepared_media,
                                     const ModPlanCheck& check = {}, ModProblems known = {}) const;
};

// Whether the package is made for a game, in any edition.
bool targets_game(const ModPackage& package, const std::string& game_id);

// The same for one executable and one disc. A null digest: which disc it will be is not known yet.
bool package_is_for(const ModPackage& package, const std::string& game_id,
                    const std::string& exe_sha256, const std::string* disc_sha256);

}  // namespace TessaruneV4
