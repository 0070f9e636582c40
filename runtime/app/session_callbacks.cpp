#include <fmt/format.h>

#include "app/session_parts.h"
#include "app/user_settings.h"
#include "frontend/disc_tray.h"
#include "frontend/osd.h"

namespace {

void disc_changed(void* user, int disc, const char* image) {
    LaunchState& launch = *static_cast<LaunchState*>(user);
    launch.selected_disc = disc;
    launch.session_disc = image;
    launch.disc = image;
    TessaruneV4::UserSettings settings = TessaruneV4::load_user_settings(launch.settings_path);
    if (!settings.parse_error) {
        settings.disc.selected = disc;
        settings.disc.path = image;
        TessaruneV4::save_user_settings(launch.settings_path, settings);
    }
    host_osd_push(fmt::format("Disc {} inserted", disc).c_str(), 2500);
}

}  // namespace

void install_disc_change_hook(LaunchState& launch) {
    psx_disc_tray_set_host_hook(disc_changed, &launch);
}
