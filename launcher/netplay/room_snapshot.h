// A room as one frame sees it: who sits where, and who can't play yet. Window thread.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "launcher/netplay/lobby_host.h"

using LobbySeat = BrannicLauncherCRoomMember;  // without a name: free

struct LobbySnapshot {
    std::array<LobbySeat, 8> seats = {};
    std::array<LobbySeat, 4> spectators = {};
    int seat_count = 0, spectator_count = 0;
    int spectator_first = 0;  // slot number of the first one
    int seated = 0, members = 0;
    bool local_is_host = false;
    bool linked_consoles = false;  // two, with two players each

    // Names, separated by commas. Empty: everybody is ready.
    std::string not_ready_names;
    std::string files_wanted_text;  // with the files that each still has to select
    bool local_not_ready = false;
    std::string local_missing_text;
};

inline bool seat_taken(const LobbySeat& seat) {
    return seat.name[0] != '\0';
}

LobbySnapshot np_lobby_snapshot(LauncherModel& m);

// What the mods in "package/feature;package/feature" need from the player, between commas.
std::string lobby_files_labels(const LauncherModel& m, std::string_view files_needed);

// A file of his own that this player has to select for a mod of the room.
struct LobbyMissingFile {
    std::string package_id, feature_id, package_name;
    BrannicLauncherCModResource resource;
};
std::vector<LobbyMissingFile> lobby_local_missing_files(const LauncherModel& m);
