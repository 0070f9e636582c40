// What the mod runtime must know about the program's own plugins besides their callbacks.
#pragma once

#include <string_view>

namespace TessaruneV4 {

struct BuiltinPluginTraits {
    bool texture_pack = false;  // uses the textures in its feature's resource "pack", a folder
    // Only displays the player's own image files. Features with such files can't be host_only, but
    // they don't affect save states.
    bool visual_only = false;
    bool enlarges_memory = false;  // gives the console 8 MB of RAM
};

// Returns no traits for plugins of mods and for unknown ones.
BuiltinPluginTraits builtin_plugin_traits(std::string_view id);

}  // namespace TessaruneV4
