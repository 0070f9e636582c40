#include "mods/runtime_mods.h"

namespace TessaruneV4 {

RuntimeMods& runtime_mods() {
    static RuntimeMods mods;
    return mods;
}

}  // namespace TessaruneV4
