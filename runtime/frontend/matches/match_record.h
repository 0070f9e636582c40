// A match that players have settled in the launcher's lobby, on its way to the game: the lobby
// fills the record, the launcher hands it over unread, start-up plays it. Emulation thread only.
#pragma once

#include "launcher/launcher_api.h"
#include "netplay/netplay.h"

// What a BrannicLauncherCNetplayLaunch holds. Fields are those of PsxNetplayConfig, where not said
// otherwise.
struct NetplayMatch {
    uint32_t settled;  // 0: there is no match
    int32_t slot;
    int32_t launch_flag_a;
    int32_t launch_value_b;
    int32_t host_spectates;
    int32_t launch_flag_c;
    int32_t has_seat_map;  // else the next two say nothing
    int32_t seat_map[8];
    int32_t launch_value_d;
    int32_t wanted_seats;  // 0 or less: as many as there are players
    int32_t seat_count;    // ... who have a seat
    int32_t seat_mask;
    int32_t third_seat;  // a match may have three seats, not two
    int32_t input_player;
    int32_t input_delay;
    int32_t prediction;
    int32_t launch_flag_e;
    int32_t launch_flag_f;
    int32_t ice;  // the players are linked by ICE
    int32_t force_turn;
    int32_t rollback;
    int32_t guest_memcard;
    uint32_t session_id;
    char bind[64];
    char peer[64];
};

// Makes this run the match of the record, if it holds one. `players` is how many the game is for.
void netplay_take_match(const BrannicLauncherCNetplayLaunch& record, int players,
                        PsxNetplayConfig& config);
