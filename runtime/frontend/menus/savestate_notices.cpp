#include "frontend/hooks.h"

#include <cstdio>
#include <string>

#include "debug/hooks.h"
#include "enhance/projection.h"
#include "frontend/frame_step.h"
#include "frontend/host_events.h"
#include "frontend/host_output.h"
#include "frontend/menus/osd.h"
#include "frontend/menus/savestate_menu.h"
#include "frontend/picture/frame_picture.h"
#include "frontend/post_load_probe.h"
#include "gpu/presenter.h"
#include "gpu/scanout.h"
#include "input/mouse_policy.h"
#include "mods/mod_snapshot.h"
#include "netplay/netplay.h"
#include "state/save_slots.h"
#include "textures/texture_packs.h"

namespace {

// A restart would lose the game.
constexpr char NEXT_START[] = "The new setting applies at the next start";

// The renderers' copies of VRAM are those of another moment.
void show_new_vram() {
    gpu_hd_textures_restage();
    presenter().restage_vram();
    presenter().forget();
    expect_loaded_picture();
}

}  // namespace

void psx_frontend_on_savestate_notify(int operation, int slot, int ok) {
    static constexpr const char* MESSAGES[2][2] = {{"Save failed slot %d", "Saved slot %d"},
                                                   {"Load failed slot %d", "Loaded slot %d"}};
    const bool load = operation != 0;
    if (ok && !load) {
        psx_savestate_menu_note_slots_changed();
    } else if (ok) {
        psx_local_mouse_reset();
        arm_input_guard();
    }
    if (slot == RESTART_SLOT) {
        if (!ok) {
            host_osd_push(load ? "The game could not go on where it was" : NEXT_START, 4000);
        }
        return;
    }
    char text[64];
    std::snprintf(text, sizeof text, MESSAGES[load][ok != 0], slot + 1);
    if (ok) {
        host_osd_push(text, 2000);
    } else {
        host_osd_push((std::string(text) + ": " + savestate_problem()).c_str(), 5000);
    }
}

void psx_frontend_on_savestate_refused(int operation, int slot, const char* reason) {
    host_osd_push(slot == RESTART_SLOT && operation == 0 ? NEXT_START : reason, 3000);
}

void psx_frontend_on_savestate_loaded() {
    psx_projection_reset_session();
    psx_local_mouse_reset();
    mod_runtime_on_savestate_loaded();
    gpu_depth24_on_savestate_loaded();
    debug_server_note_savestate_loaded();
    frontend_was_interrupted();
    show_new_vram();
    wait_for_margins();
    arm_post_load_probe();
}

void psx_frontend_on_rb_snap_loaded() {
    frontend_was_interrupted();
    show_new_vram();
    psx_netplay_on_rb_snap_loaded();
}
