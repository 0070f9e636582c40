#include "launcher/screens/mod_commit.h"

bool mod_commit_launch(LauncherModel& m) {
    const BrannicLauncherCModProvider* mods = m.game.mod_provider;
    if (mods && mods->commit &&
        !mods->commit(mods->context, launcher_model_effective_rom_path(m).c_str())) {
        const char* reason = mods->error ? mods->error(mods->context) : nullptr;
        m.mod_status = reason && *reason ? reason : "The mod operation failed.";
        return false;
    }
    // Mods may change what the BIOS must be able to do.
    if (m.game.bios_selectable && m.game.bios_status) {
        launcher_model_refresh_bios_status(m);
        if (!m.bios_usable) {
            m.mod_status = m.bios_status_text;
            return false;
        }
    }
    m.mod_status.clear();
    return true;
}
