// The netplay lobby as the rest of the program sees it: rooms, seats, chat, offers, automatic
// matches. This program is built without a lobby library, so every operation fails or has nothing
// to report. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// Read only while `valid` is set.
typedef struct PsxLobbyJoinInfo {
    uint32_t valid;
    uint32_t ice_hub;
} PsxLobbyJoinInfo;

typedef struct PsxLobbyMod {
    char package_id[96];
    char version[96];
    char features[392];
} PsxLobbyMod;

// What the host of a match offers.
typedef struct PsxLobbyMatchCaps {
    uint32_t valid;
    int32_t aspect_width, aspect_height;
    char plan_fingerprint[65];  // 64 hexadecimal digits
    int32_t mod_count;
    PsxLobbyMod mods[8];
} PsxLobbyMatchCaps;

typedef struct PsxLobbyOffer {
    uint32_t valid;
    char name[96];
} PsxLobbyOffer;

typedef struct PsxLobbyTurnCredentials {
    uint32_t valid;
    char user[128];
    char password[128];
} PsxLobbyTurnCredentials;

PSX_C_BEGIN

// Connection and identity ----------------------------------------------------------------------

const char* psx_lobby_default_url(void);  // PSX_NET_LOBBY_URL, else the built-in address
int psx_lobby_connect(const char* url);
void psx_lobby_disconnect(void);
int psx_lobby_connected(void);
int psx_lobby_connecting(void);
void psx_lobby_pump(void);
void psx_lobby_set_display_name(const char* name);
const char* psx_lobby_display_name(void);
const char* psx_lobby_player_id(void);
const char* psx_lobby_host_player_id(void);
const char* psx_lobby_disc_fp(void);
const char* psx_lobby_ice_launch_error(void);
const char* psx_lobby_automatch_error(void);
void psx_lobby_set_game_identity(const char* game, const char* version);
void psx_lobby_set_disc_fp(const char* fingerprint);
void psx_lobby_set_max_slots(int slots);
void psx_lobby_set_last_error(const char* text);
const char* psx_lobby_game_version(void);

// Rooms, seats and spectators ------------------------------------------------------------------

void psx_lobby_request_list(void);
int psx_lobby_list_count(void);
int psx_lobby_list_get(int index, void* room);
int psx_lobby_online_count(void);
int psx_lobby_online_get(int index, void* player);
int psx_lobby_create(const char* name, const char* password, int slots);
int psx_lobby_join(const char* room, const char* password);
int psx_lobby_leave(void);
int psx_lobby_kick(const char* player);
int psx_lobby_move_member(const char* player, int seat);
int psx_lobby_in_lobby(void);
int psx_lobby_is_host(void);
int psx_lobby_member_count(void);
int psx_lobby_member_get(int index, void* member);
int psx_lobby_member_is_host(int index);
int psx_lobby_member_latency_ms(int index);
void psx_lobby_set_allow_spectators(int allow);
int psx_lobby_allow_spectators_pref(void);
int psx_lobby_allow_spectators(void);
int psx_lobby_max_spectators(void);
int psx_lobby_spectator_count(void);
int psx_lobby_local_is_spectator(void);
int psx_lobby_spectator_slot_base(void);  // spectators take wire slots from here up
int psx_lobby_spectator_slot(int index);
int psx_lobby_local_wire_slot(void);
int psx_lobby_seat_valid(uint32_t seat);
int psx_lobby_seat_move_self(int seat);
int psx_lobby_seat_swap_request(int seat);
int psx_lobby_seat_swap_respond(int accept);
int psx_lobby_seat_swap_incoming(void);
int psx_lobby_seat_swap_outgoing(void);
void psx_lobby_seat_swap_clear(void);
const PsxLobbyJoinInfo* psx_lobby_join_info(void);
const PsxLobbyMatchCaps* psx_lobby_match_caps(void);

// Relay, ICE and signalling --------------------------------------------------------------------

void psx_lobby_set_relay_host_pref(int on);
void psx_lobby_host_relay_release_port(void);
void psx_lobby_set_relay_via_ice_pref(int on);
void psx_lobby_ice_discard(void);
void psx_lobby_ice_destroy_agent(void* agent);
void psx_lobby_clear_signals(void);
void psx_lobby_set_ice_signal_accept(int accept);
int psx_lobby_relay_host_pref(void);
int psx_lobby_host_relay_status(void);
int psx_lobby_relay_via_ice_pref(void);
int psx_lobby_ice_available(void);
int psx_lobby_host_ice_status(void);
int psx_lobby_poll_signal(char* text, int size);
int psx_lobby_ice_take_hub(void** hub);
int psx_lobby_send_signal(const char* text);
int psx_lobby_request_turn_credentials(void);
void* psx_lobby_ice_take_guest_agent(void);
const PsxLobbyTurnCredentials* psx_lobby_turn_credentials(void);

// Match capabilities, offers and mod transfer --------------------------------------------------

int psx_lobby_set_match_caps(const PsxLobbyMatchCaps* caps);
int psx_lobby_encode_match_caps(const PsxLobbyMatchCaps* caps, char* text, int size);
int psx_lobby_decode_match_caps(const char* text, PsxLobbyMatchCaps* caps);
void psx_lobby_set_local_match_caps(const PsxLobbyMatchCaps* caps);
void psx_lobby_set_mod_offer(const PsxLobbyOffer* offer);
void psx_lobby_set_bios_offer(const PsxLobbyOffer* offer);
void psx_lobby_set_memcard_offer(const PsxLobbyOffer* offer);
void psx_lobby_mod_xfer_cancel(void);
const PsxLobbyOffer* psx_lobby_mod_offer(void);
const PsxLobbyOffer* psx_lobby_bios_offer(void);
const PsxLobbyOffer* psx_lobby_memcard_offer(void);
int psx_lobby_need_mods_count(void);
int psx_lobby_need_mods_get(int index, void* mod);
int psx_lobby_need_mods_can_transfer(void);
int psx_lobby_mod_xfer_start(void);
int psx_lobby_mod_xfer_progress(void);
int psx_lobby_mod_xfer_failed(char* text, int size);
int psx_lobby_settle_session_bios(char* token, int token_size, uint32_t* crc, char* message,
                                  int message_size);

// Chat, ready state and automatic matching -----------------------------------------------------

int psx_lobby_send_chat(const char* text);
int psx_lobby_report_chat(int index);
int psx_lobby_set_blocks(const char* players);
int psx_lobby_send_server_chat(const char* text);
int psx_lobby_chat_count(void);
int psx_lobby_chat_get(int index, void* line);
int psx_lobby_server_chat_count(void);
int psx_lobby_server_chat_get(int index, void* line);
void psx_lobby_chat_clear(void);
void psx_lobby_resume_waiting_room_rtt(void);
int psx_lobby_local_ready(void);
int psx_lobby_all_ready(void);
int psx_lobby_set_ready(int ready);
int psx_lobby_request_start(void);
int psx_lobby_ready_message(char* text, int size);
int psx_lobby_start_message(char* text, int size);
int psx_lobby_automatch_request_rulesets(void);
int psx_lobby_automatch_queue(const char* ruleset);
int psx_lobby_automatch_cancel(void);
int psx_lobby_automatch_accept(void);
int psx_lobby_automatch_available(void);
int psx_lobby_automatch_ruleset_count(void);
int psx_lobby_automatch_ruleset_get(int index, void* ruleset);
int psx_lobby_automatch_state(void);
int psx_lobby_automatch_queued_secs(void);
int psx_lobby_automatch_pool(void);
int psx_lobby_automatch_found_get(void* match);
int psx_lobby_automatch_room(void);
void psx_lobby_automatch_refuse_local(void);

// Records and the hand-over to the game --------------------------------------------------------

int psx_lobby_replay_room(const char* record, char* error, int error_size);
int psx_lobby_ingest_record(const char* record, char* error, int error_size);
int psx_lobby_json_str(const char* json, const char* key, char* text, int size);
int psx_lobby_handoff_active(void);
int psx_lobby_launch_pending(void);
void psx_lobby_clear_launch_pending(void);

PSX_C_END
