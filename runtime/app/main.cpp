// The program from its first instruction to its last: one list of stages, each a plain step with
// its own messages. A stage that ends the program returns its exit status.
#include "app/command_line.h"
#include "app/hooks.h"
#include "app/stages.h"

namespace {

constexpr Stage STAGES[] = {
    announce_program,
    run_tool_modes,
    install_crash_handlers,

    // What this run is about. Later sources win: the game's configuration, the player's settings,
    // the command line, single variables. Only those of matches come before the command line.
    read_match_variables,
    read_command_line,
    find_game_config,
    apply_game_config,
    apply_settings,
    start_overlay_worker,  // it needs nothing of what follows, and is done when that is
    choose_card_folder,
    load_game_options,
    open_mods,
    check_disc_for_launcher,
    enter_game_mode,
    run_launcher,

    // The session. Mods are active before memory exists, because they may ask for more of it, and
    // the BIOS is chosen before its shortcuts are armed, because choosing switches them off.
    join_overlay_worker,
    select_disc,
    commit_mods,
    begin_session,
    load_bios,
    set_up_video,
    connect_devices,
    open_host_output,
    arm_session,

    run_guest,
};

}  // namespace

int main(int argc, char** argv) {
    static LaunchState launch(argc, argv);  // exit handlers may still look at it
    for (const Stage stage : STAGES) {
        if (const std::optional<int> status = stage(launch)) {
            return *status;
        }
        quit_if_signalled();
    }
    return 0;
}
