// One package may carry several editions of the program, each for one region's disc. The catalogue
// regional-launch.toml in the package says which executable plays which disc. Without a catalogue
// nothing here has an effect. Main thread.
#pragma once

#include <filesystem>
#include <optional>

namespace TessaruneV4::regional {

// Before anything else of the program: the exit status when it ends here, because of a probe option
// or a disc that another edition plays.
std::optional<int> startup(int argc, char** argv);

bool has_catalogue();
bool disc_selection_locked();                  // the player may not change the disc
const std::filesystem::path& root();           // the package's folder; empty without a catalogue
const std::filesystem::path& selected_disc();  // chosen here for this run; empty: none

// The launcher's question about a disc that the player picked.
enum class Pick { HERE = 0, OTHER_EDITION = 1, REFUSED = -1 };
Pick picked(const std::filesystem::path& disc);

}  // namespace TessaruneV4::regional
