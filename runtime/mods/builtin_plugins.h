// What the mod runtime must know about the program's own plugins besides their callbacks.
#pragma once

#include <string_view>

namespace TessaruneV4 {

struct BuiltinPluginTraits {
    bool texture_pack = false;  // uses the one in the folder of its feature's resource "pack"
    // Only displays the player's own image files. Features with such files can't be host_only, but
    // they don't affect save states.
    bool visual_only = false;
    bool enlarges_memory = false;
};

// Returns no traits for plugins of mods and for unknown ones.
BuiltinPluginTraits builtin_plugin_traits(std::string_view id);

}  // namespace TessaruneV4
