// What the netplay pages do with the host's lobby service, and what they say when it fails. Window
// thread.
#pragma once

#include <string>
#include <string_view>

#include "launcher/netplay/lobby_host.h"

// What is due while a netplay page is open: the service runs, its errors become words, a settled
// match begins. Once before each frame. True while there may be news to show.
bool netplay_poll(LauncherModel& m);

void np_browse(LauncherModel& m, NetplayMode mode);  // opens the page of lobbies
void np_leave_room(LauncherModel& m);
bool np_card_usable(const LauncherModel& m);  // our memory card can come into a match

// ---- Lobbies ----

void np_refresh_host_ip(LauncherModel& m);  // which addresses this machine has
void np_refresh_lobby_list(LauncherModel& m);
void np_connect_and_list(LauncherModel& m);
void np_join_selected(LauncherModel& m);  // or asks for its password
void np_join_locked(LauncherModel& m);    // with the password in the dialog
std::string np_locked_name(const LauncherModel& m);

// Joins a lobby from a port of our own. What went wrong; "" for success.
struct JoinErrors {
    const char *nobody, *other;
};
std::string np_join(LauncherModel& m, const std::string& address, int room_size,
                    const std::string& password, const JoinErrors& errors);

int np_most_players(const LauncherModel& m);  // in the room that is about to be hosted

// Opens a room with the fields of the dialog. False with its error.
bool np_create_lobby(LauncherModel& m);

void np_host_lobby(LauncherModel& m);  // asks for what a new room needs
void np_toggle_automatch(LauncherModel& m);
void np_join_queue(LauncherModel& m, const std::string& queue);

// ---- The match ----

void np_try_launch(LauncherModel& m);
void np_start_match(LauncherModel& m);  // by the host of the room
void np_ingest_last_error(LauncherModel& m);

// Frames of delay that hide this latency, and frames to run ahead of the others.
int np_input_delay(int latency_ms, bool rollback);
int np_prediction(int input_delay);

// ---- The player ----

std::string np_signed_in_name(const LauncherModel& m);  // "" for a guest
std::string np_player_name(const LauncherModel& m);
void np_ask_for_name(LauncherModel& m);
bool np_take_name(LauncherModel& m);  // the name in the dialog; false with its error

// ---- The file beside the player's settings ----

std::string np_server(const LauncherModel& m);  // the player's own, else the usual one
void np_read_network_settings(LauncherModel& m);
void np_save_network_settings(LauncherModel& m);

// ---- UDP ports ----
//
// Which UDP ports of this machine are free, and texts of the form "host:port". A port that was free
// may be taken a moment later. Any thread.

constexpr int NETPLAY_HOST_PORT = 7777;  // guests on the same machine take the next ones

bool launcher_udp_port_available(int port);

// The first free one of `tries` ports; -1 when there is none. 0 or less tries are 32.
int launcher_udp_find_free_port(int start, int tries);

// Where a guest listens; "" when no port is free.
std::string launcher_udp_prepare_guest_bind();

int launcher_endpoint_port(std::string_view endpoint);  // NETPLAY_HOST_PORT when it names none

// The same host with another port; "" for a port that doesn't exist.
std::string launcher_endpoint_with_port(std::string_view endpoint, int port);
