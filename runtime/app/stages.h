// The stages of start-up, in the order in which `main` runs them. Each is a plain step that may end
// the program with a status. Main thread.
#pragma once

#include <optional>
#include <string>

#include "app/launch_state.h"

// Before the command line ----------------------------------------------------------------------

std::optional<int> announce_program(LaunchState& launch);
std::optional<int> run_tool_modes(LaunchState& launch);
std::optional<int> install_crash_handlers(LaunchState& launch);
std::optional<int> read_match_variables(LaunchState& launch);  // PSX_NET_...

// Before the session ---------------------------------------------------------------------------

std::optional<int> apply_game_config(LaunchState& launch);  // reads game.toml and hands it out
std::optional<int> apply_settings(LaunchState& launch);     // settings.toml and single variables
std::optional<int> start_overlay_worker(LaunchState& launch);
std::optional<int> choose_card_folder(LaunchState& launch);
std::optional<int> load_game_options(LaunchState& launch);
std::optional<int> open_mods(LaunchState& launch);
std::optional<int> check_disc_for_launcher(LaunchState& launch);  // --launcher-disc-check
std::optional<int> enter_game_mode(LaunchState& launch);
std::optional<int> run_launcher(LaunchState& launch);  // when the player wants to see it

// The player's layer changed: what follows from it for this run.
void put_settings_in_force(const TessaruneV4::SettingsLayer& settings, LaunchState& launch);

// Bringing the session up ----------------------------------------------------------------------

std::optional<int> join_overlay_worker(LaunchState& launch);
std::optional<int> select_disc(LaunchState& launch);
std::optional<int> commit_mods(LaunchState& launch);
std::optional<int> begin_session(LaunchState& launch);
std::optional<int> load_bios(LaunchState& launch);
std::optional<int> set_up_video(LaunchState& launch);
std::optional<int> connect_devices(LaunchState& launch);
std::optional<int> open_host_output(LaunchState& launch);
std::optional<int> arm_session(LaunchState& launch);

// Running and ending it ------------------------------------------------------------------------

std::optional<int> run_guest(LaunchState& launch);  // always ends the program

// What only the files that bring a session up share with each other ----------------------------

// An internal resolution for the log.
std::string resolution_label(int code);

// Names on the terminal what was set for the picture and does nothing in this session, and why.
void report_idle_wishes();

void close_host_audio();  // does nothing the second time

// What PSX_LOAD_SLOT holds for a program that goes on where another one ended.
inline constexpr char LOAD_AFTER_RESTART[] = "restart";

// Starts the match that launcher, command line or environment ask for; the exit status when it
// cannot be played. Without such a wish it does nothing.
std::optional<int> start_netplay(LaunchState& launch);

// Waits until every player of the match is there, and puts in force what all of them must share.
void join_match();
