// What the mod runtime must know about plugins besides their callbacks.
#pragma once

#include <string_view>

namespace TessaruneV4 {

struct PluginTraits {
    bool texture_pack = false;  // uses the textures in its feature's resource "pack", a folder
    // Only displays the player's own image files. Features with such files can't be host_only, but
    // they don't affect save states.
    bool visual_only = false;
    // Save states can't be loaded after the plugin has been switched on or off: it gives the
    // console 8 MB of RAM, or belongs to a mod and may save memory and data of its own.
    bool changes_state_layout = false;
};

// For plugins of mods, only `changes_state_layout` is set.
PluginTraits plugin_traits(std::string_view id);

}  // namespace TessaruneV4
