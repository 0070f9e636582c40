#include "cdrom/disc_identity.h"

#include "cdrom/disc_path.h"

namespace TessaruneV4 {

DiscPathResolution resolve_disc_path(const std::filesystem::path& path) {
    DiscPathResolution resolution;
    resolution.input = resolution.mount = resolution.data = path;
    return resolution;
}

DiscIdentity identify_disc(const std::filesystem::path&, std::string_view, uint32_t, bool, bool,
                           const NetplayDiscExpect*) {
    return {};
}
void apply_netplay_disc_expect(DiscIdentity&, const NetplayDiscExpect&) {}
std::string disc_toc_fingerprint(const PS1::ISOReader&) {
    return {};
}
std::string region_from_serial(std::string_view) {
    return {};
}

}  // namespace TessaruneV4
