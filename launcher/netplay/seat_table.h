// The tables of a room: who sits where. Rows are dragged onto others to change seats. Window
// thread.
#pragma once

#include "launcher/netplay/room_snapshot.h"

struct SeatTable {
    const char* id;
    const char* title;  // may be null
    bool spectators;
    int first, end;  // rows of the snapshot
};
void draw_lobby_seats(LauncherModel& m, const LobbySnapshot& room, const SeatTable& table);

// The member of one slot goes to another. What could not be done stands in the status line.
void move_lobby_member(LauncherModel& m, const LobbySnapshot& room, int from, int to);
