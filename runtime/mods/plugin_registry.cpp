#include "mods/plugin_registry.h"

namespace TessaruneV4 {

bool mod_plugin_registered(const std::string&) {
    return false;
}

}  // namespace TessaruneV4
