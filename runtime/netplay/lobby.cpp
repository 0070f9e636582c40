#include "netplay/lobby.h"

#include <cstdlib>

#include "support/c_results.h"

namespace {

// The record that says nothing.
template <typename Record>
const Record NONE = {};

}  // namespace

const char* psx_lobby_default_url() {
    const char* url = std::getenv("PSX_NET_LOBBY_URL");
    return url && *url ? url : "ws://lobby.invalid:8765";
}

// Without a lobby nobody negotiates: the open BIOS it is.
int psx_lobby_settle_session_bios(char* token, int token_size, uint32_t* crc, char* message,
                                  int message_size) {
    static const char OPEN_BIOS[] = "openbios";
    if (!token || token_size < int(sizeof OPEN_BIOS)) {
        return -1;
    }
    copy_text(token, token_size, OPEN_BIOS);
    if (crc) {
        *crc = 0;
    }
    copy_text(message, message_size, "");
    return 0;
}

// One answer a line, in the order of the header.
// clang-format off

// Connection and identity ----------------------------------------------------------------------

int psx_lobby_connect(const char*) { return -1; }
void psx_lobby_disconnect() {}
int psx_lobby_connected() { return 0; }
int psx_lobby_connecting() { return 0; }
void psx_lobby_pump() {}
void psx_lobby_set_display_name(const char*) {}
const char* psx_lobby_display_name() { return ""; }
const char* psx_lobby_player_id() { return ""; }
const char* psx_lobby_host_player_id() { return ""; }
const char* psx_lobby_disc_fp() { return ""; }
const char* psx_lobby_ice_launch_error() { return ""; }
const char* psx_lobby_automatch_error() { return ""; }
void psx_lobby_set_game_identity(const char*, const char*) {}
void psx_lobby_set_disc_fp(const char*) {}
void psx_lobby_set_max_slots(int) {}
void psx_lobby_set_last_error(const char*) {}
const char* psx_lobby_game_version() { return "0.1.0"; }

// Rooms, seats and spectators ------------------------------------------------------------------

void psx_lobby_request_list() {}
int psx_lobby_list_count() { return 0; }
int psx_lobby_list_get(int, void*) { return 0; }
int psx_lobby_online_count() { return 0; }
int psx_lobby_online_get(int, void*) { return 0; }
int psx_lobby_create(const char*, const char*, int) { return -1; }
int psx_lobby_join(const char*, const char*) { return -1; }
int psx_lobby_leave() { return -1; }
int psx_lobby_kick(const char*) { return -1; }
int psx_lobby_move_member(const char*, int) { return -1; }
int psx_lobby_in_lobby() { return 0; }
int psx_lobby_is_host() { return 0; }
int psx_lobby_member_count() { return 0; }
int psx_lobby_member_get(int, void*) { return 0; }
int psx_lobby_member_is_host(int) { return 0; }
int psx_lobby_member_latency_ms(int) { return -1; }
void psx_lobby_set_allow_spectators(int) {}
int psx_lobby_allow_spectators_pref() { return 0; }
int psx_lobby_allow_spectators() { return 0; }
int psx_lobby_max_spectators() { return 0; }
int psx_lobby_spectator_count() { return 0; }
int psx_lobby_local_is_spectator() { return 0; }
int psx_lobby_spectator_slot_base() { return 64; }
int psx_lobby_spectator_slot(int) { return -1; }
int psx_lobby_local_wire_slot() { return -1; }
int psx_lobby_seat_valid(uint32_t seat) { return seat < 8; }
int psx_lobby_seat_move_self(int) { return -1; }
int psx_lobby_seat_swap_request(int) { return -1; }
int psx_lobby_seat_swap_respond(int) { return -1; }
int psx_lobby_seat_swap_incoming() { return 0; }
int psx_lobby_seat_swap_outgoing() { return 0; }
void psx_lobby_seat_swap_clear() {}
const PsxLobbyJoinInfo* psx_lobby_join_info() { return &NONE<PsxLobbyJoinInfo>; }
const PsxLobbyMatchCaps* psx_lobby_match_caps() { return &NONE<PsxLobbyMatchCaps>; }

// Relay, ICE and signalling --------------------------------------------------------------------

void psx_lobby_set_relay_host_pref(int) {}
void psx_lobby_host_relay_release_port() {}
void psx_lobby_set_relay_via_ice_pref(int) {}
void psx_lobby_ice_discard() {}
void psx_lobby_ice_destroy_agent(void*) {}
void psx_lobby_clear_signals() {}
void psx_lobby_set_ice_signal_accept(int) {}
int psx_lobby_relay_host_pref() { return 0; }
int psx_lobby_host_relay_status() { return 0; }
int psx_lobby_relay_via_ice_pref() { return 0; }
int psx_lobby_ice_available() { return 0; }
int psx_lobby_host_ice_status() { return 0; }
int psx_lobby_poll_signal(char*, int) { return 0; }
int psx_lobby_ice_take_hub(void**) { return -1; }
int psx_lobby_send_signal(const char*) { return -1; }
int psx_lobby_request_turn_credentials() { return -1; }
void* psx_lobby_ice_take_guest_agent() { return nullptr; }
const PsxLobbyTurnCredentials* psx_lobby_turn_credentials() { return &NONE<PsxLobbyTurnCredentials>; }

// Match capabilities, offers and mod transfer --------------------------------------------------

int psx_lobby_set_match_caps(const PsxLobbyMatchCaps*) { return -1; }
int psx_lobby_encode_match_caps(const PsxLobbyMatchCaps*, char*, int) { return 0; }
int psx_lobby_decode_match_caps(const char*, PsxLobbyMatchCaps*) { return 0; }
void psx_lobby_set_local_match_caps(const PsxLobbyMatchCaps*) {}
void psx_lobby_set_mod_offer(const PsxLobbyOffer*) {}
void psx_lobby_set_bios_offer(const PsxLobbyOffer*) {}
void psx_lobby_set_memcard_offer(const PsxLobbyOffer*) {}
void psx_lobby_mod_xfer_cancel() {}
const PsxLobbyOffer* psx_lobby_mod_offer() { return &NONE<PsxLobbyOffer>; }
const PsxLobbyOffer* psx_lobby_bios_offer() { return &NONE<PsxLobbyOffer>; }
const PsxLobbyOffer* psx_lobby_memcard_offer() { return &NONE<PsxLobbyOffer>; }
int psx_lobby_need_mods_count() { return 0; }
int psx_lobby_need_mods_get(int, void*) { return 0; }
int psx_lobby_need_mods_can_transfer() { return 0; }
int psx_lobby_mod_xfer_start() { return -1; }
int psx_lobby_mod_xfer_progress() { return -1; }
int psx_lobby_mod_xfer_failed(char* text, int size) {
    copy_text(text, size, "");
    return 0;
}

// Chat, ready state and automatic matching -----------------------------------------------------

int psx_lobby_send_chat(const char*) { return -1; }
int psx_lobby_report_chat(int) { return -1; }
int psx_lobby_set_blocks(const char*) { return -1; }
int psx_lobby_send_server_chat(const char*) { return -1; }
int psx_lobby_chat_count() { return 0; }
int psx_lobby_chat_get(int, void*) { return 0; }
int psx_lobby_server_chat_count() { return 0; }
int psx_lobby_server_chat_get(int, void*) { return 0; }
void psx_lobby_chat_clear() {}
void psx_lobby_resume_waiting_room_rtt() {}
int psx_lobby_local_ready() { return 0; }
int psx_lobby_all_ready() { return 0; }
int psx_lobby_set_ready(int) { return -1; }
int psx_lobby_request_start() { return -1; }
int psx_lobby_ready_message(char*, int) { return -1; }
int psx_lobby_start_message(char*, int) { return -1; }
int psx_lobby_automatch_request_rulesets() { return -1; }
int psx_lobby_automatch_queue(const char*) { return -1; }
int psx_lobby_automatch_cancel() { return -1; }
int psx_lobby_automatch_accept() { return -1; }
int psx_lobby_automatch_available() { return 0; }
int psx_lobby_automatch_ruleset_count() { return 0; }
int psx_lobby_automatch_ruleset_get(int, void*) { return 0; }
int psx_lobby_automatch_state() { return 0; }
int psx_lobby_automatch_queued_secs() { return 0; }
int psx_lobby_automatch_pool() { return 0; }
int psx_lobby_automatch_found_get(void*) { return 0; }
int psx_lobby_automatch_room() { return 0; }
void psx_lobby_automatch_refuse_local() {}

// Records and the hand-over to the game --------------------------------------------------------

int psx_lobby_replay_room(const char*, char* error, int error_size) {
    copy_text(error, error_size, "this build has no lobby client");
    return -1;
}
int psx_lobby_ingest_record(const char*, char* error, int error_size) {
    copy_text(error, error_size, "this build has no lobby client");
    return -1;
}
int psx_lobby_json_str(const char*, const char*, char* text, int size) {
    copy_text(text, size, "");
    return 0;
}
int psx_lobby_handoff_active() { return 0; }
int psx_lobby_launch_pending() { return 0; }
void psx_lobby_clear_launch_pending() {}
