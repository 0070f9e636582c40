#include "frontend/matches/match_record.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "frontend/matches/session_control.h"
#include "netplay/lobby.h"
#include "support/c_results.h"

namespace {

// The record came through another program's hands, so its texts may lack their end.
template <size_t Size>
std::string_view bounded(const char (&text)[Size]) {
    return {text, strnlen(text, Size)};
}

int seats(const NetplayMatch& match, int players) {
    const int wanted = match.wanted_seats > 1 ? match.wanted_seats
                       : match.seat_count > 1 ? match.seat_count
                                              : std::max(players, 2);
    const int most = match.third_seat ? 3 : 2;
    return match.slot < wanted ? std::min(wanted, most) : most;
}

}  // namespace

void netplay_take_match(const BrannicLauncherCNetplayLaunch& record, int players,
                        PsxNetplayConfig& config) {
    const auto match = std::bit_cast<NetplayMatch>(record);
    if (!match.settled) {
        return;
    }
    config.enabled = 1;
    config.slot = match.slot;
    config.launch_flag_a = match.launch_flag_a != 0;
    config.launch_value_b = match.launch_value_b;
    config.host_spectates = match.host_spectates != 0;
    config.launch_flag_c = match.launch_flag_c != 0;
    std::fill(std::begin(config.seat_map), std::end(config.seat_map), -1);
    config.launch_value_d = -1;
    if (match.has_seat_map) {
        std::copy(std::begin(match.seat_map), std::end(match.seat_map), config.seat_map);
        config.launch_value_d = match.launch_value_d;
    }
    config.slots = seats(match, players);
    config.seat_count = match.wanted_seats > 0 ? match.wanted_seats : config.slots;
    config.seat_mask = match.seat_mask;
    config.input_player = match.input_player;
    config.input_delay = match.input_delay;
    config.prediction = match.prediction;
    config.launch_flag_e = match.launch_flag_e != 0;
    config.launch_flag_f = match.launch_flag_f != 0;
    const PsxLobbyJoinInfo& join = *psx_lobby_join_info();
    config.ice_hub = match.ice && join.valid && join.ice_hub;
    config.force_turn = match.force_turn != 0;
    config.rollback = match.rollback != 0;
    config.guest_memcard = match.guest_memcard != 0;
    config.session_id = match.session_id;
    copy_text(config.bind, bounded(match.bind));
    copy_text(config.peer, bounded(match.peer));

    g_returns_to_lobby = !psx_lobby_handoff_active();
    std::printf(
        "tessarune: launcher netplay slot=%d slots=%d mask=0x%x bind=%s peer=%s session=%u\n",
        config.slot, config.slots, unsigned(config.seat_mask), config.bind, config.peer,
        config.session_id);
}
