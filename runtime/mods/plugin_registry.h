// Plugins: host code compiled into the program that registers itself under an id, for packages to
// switch on. Registered by static initialisers or on the main thread.
#pragma once

#include <string>

namespace TessaruneV4 {

// Whether anything is registered under this id.
bool mod_plugin_registered(const std::string& id);

}  // namespace TessaruneV4
