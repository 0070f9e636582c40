#include "app/project_root.h"

#include "settings/folders.h"
#include "support/ascii.h"

namespace TessaruneV4 {

std::filesystem::path find_project_root(const std::filesystem::path& config_file) {
    constexpr int LEVELS = 8;
    std::error_code error;
    const std::filesystem::path start = host_absolute(config_file, error).parent_path();

    // An installed release has no project files around it.
    if (path_exists(start / "licenses" / "tessarune-LICENSE")) {
        return start;
    }
    std::filesystem::path folder = start;
    for (int level = 0; level < LEVELS; ++level) {
        for (const char* mark : {".gitignore", ".git", "CMakeLists.txt"}) {
            if (path_exists(folder / mark)) {
                return folder;
            }
        }
        const std::filesystem::path parent = folder.parent_path();
        if (parent == folder) {
            break;
        }
        folder = parent;
    }
    return start;
}

std::string derive_out_stem(const std::string& name) {
    const std::string ending = name.size() >= 4 ? name.substr(name.size() - 4) : "";
    const bool image = equal_ignoring_case(ending, ".bin") || equal_ignoring_case(ending, ".exe");
    return image ? name.substr(0, name.size() - 4) : name;
}

}  // namespace TessaruneV4
