// What the lobby pages and the hand-over of a match ask of a host that offers netplay. Every slot
// may be null: what it stands for is then not offered. Fetching returns 0 for what does not exist,
// everything that acts returns 0 when it was done. The places of the slots are part of the
// interface.
#pragma once

#include <stddef.h>

#include "launcher/launcher_api.h"

typedef struct BrannicLauncherCLobby {
    char address[204];  // "lan:" before one of the local network
    int32_t room_size;
    int32_t has_password;
    uint8_t host_data[28];
} BrannicLauncherCLobby;

typedef struct BrannicLauncherCHostAddress {
    char address[64];
    char label[64];
} BrannicLauncherCHostAddress;

// Filled by the host for the lobby's own pages.
typedef struct BrannicLauncherCRoomMember BrannicLauncherCRoomMember;
typedef struct BrannicLauncherCLobbyMod BrannicLauncherCLobbyMod;
typedef struct BrannicLauncherCChatLine BrannicLauncherCChatLine;
typedef struct BrannicLauncherCOnlinePlayer BrannicLauncherCOnlinePlayer;
typedef struct BrannicLauncherCMatchQueue BrannicLauncherCMatchQueue;
typedef struct BrannicLauncherCMatchOffer BrannicLauncherCMatchOffer;

struct BrannicLauncherCNetplayCallbacks {
    void* user_data;
    const char* (*lobby_default_url)(void* user);
    int (*lobby_set_url)(void* user, const char* address);
    int (*lobby_connect)(void* user);
    int (*lobby_is_connected)(void* user);
    void (*lobby_pump)(void* user);  // once a frame while a lobby page is shown
    int (*lobby_set_name)(void* user, const char* name);
    int (*lobby_count)(void* user);
    int (*lobby_request_list)(void* user);
    void (*lobby_leave)(void* user);
    int (*lobby_list_entry)(void* user, int index, BrannicLauncherCLobby* out);
    int (*local_address)(void* user, char* out, int size);  // 64 bytes are enough
    int (*public_address)(void* user, char* out, int size);
    int (*lobby_start)(void* user, const BrannicLauncherCSettings* settings);
    int (*lobby_join)(void* user, const char* lobby, const char* password,
                      const char* bind);  // 0 joined, -2 wrong password, -3 none there
    void (*announce_mods_ready)(void* user, int ready);
    int (*in_room)(void* user);
    int (*room_is_host)(void* user);
    int (*room_member_count)(void* user);
    int (*room_member)(void* user, int index, BrannicLauncherCRoomMember* out);
    int (*room_host_move)(void* user, int from_seat, int to_seat);
    int (*name_check)(void* user, const char* name);  // not 0: must not be used
    int (*psx_link_offered)(void* user);
    int (*lobby_kind)(void* user);  // 0 standard, 1 linked consoles
    int (*set_lobby_kind)(void* user, int kind);
    int (*launch_pending)(void* user);
    void (*launch_acknowledge)(void* user);
    int (*launch_take)(void* user, BrannicLauncherCNetplayLaunch* out);
    int (*host_address)(void* user, int index, BrannicLauncherCHostAddress* out);  // index 0 to 7
    int (*room_kick)(void* user, int seat);
    const char* (*last_error)(void* user);  // a code; may be null
    void (*clear_error)(void* user);
    int (*match_input_delay)(void* user);  // frames
    int (*set_match_input_delay)(void* user, int frames);
    int (*rollback_for_size)(void* user, int players);  // below 0: unknown
    int (*host_spectators_allowed)(void* user);
    int (*room_max_players)(void* user);
    int (*set_host_spectators_allowed)(void* user, int allowed);
    int (*players_online_count)(void* user);
    int (*match_rollback_allowed)(void* user);
    int (*players_online_entry)(void* user, int index, BrannicLauncherCOnlinePlayer* out);
    int (*match_input_prediction)(void* user);  // frames
    int (*set_match_input_prediction)(void* user, int frames);
    int (*match_multitap_analog)(void* user);
    int (*set_match_multitap_analog)(void* user, int on);
    int (*lobby_is_connecting)(void* user);
    int (*sign_in_offered)(void* user);
    int (*sign_in_start)(void* user);  // not 0: could not start
    int (*sign_in_state)(void* user);  // 1 in progress, 2 signed in, 3 not
    const char* (*signed_in_name)(void* user);
    void (*mods_cancel_downloads)(void* user);
    int (*mods_download_progress)(void* user);  // percent, 0 to 99
    int (*mods_transfer_error)(void* user, char* out, int size);
    int (*room_is_linked)(void* user);
    int (*room_link_state)(void* user);  // 1: two linked consoles
    const char* (*account_handle)(void* user);
    void (*mods_changed)(void* user);
    int (*lobby_mod_count)(void* user);
    int (*lobby_mod)(void* user, int index, BrannicLauncherCLobbyMod* out);
    int (*lobby_missing_mod_count)(void* user);
    int (*mods_download_all)(void* user);
    int (*mods_download_supported)(void* user);
    int (*mods_download)(void* user, int index);          // -2: it runs already
    int (*mods_download_percent)(void* user, int index);  // -2: it failed
    int (*room_move_self)(void* user, int seat);
    int (*room_request_swap)(void* user, int seat);
    int (*room_incoming_swap)(void* user, char* name, int size, int* seat);
    int (*room_answer_swap)(void* user, int accept);
    int (*room_swap_status)(void* user);  // 1 waiting, 2 accepted, -1 declined
    void (*room_clear_swap_status)(void* user);
    const char* (*sign_in_error)(void* user);
    void (*sign_out)(void* user);
    int (*room_spectators_enabled)(void* user);
    int (*room_spectator_capacity)(void* user);
    int (*rename)(void* user, const char* name);                 // not 0: refused
    void (*set_blocked_list)(void* user, const char* accounts);  // separated by semicolons
    int (*room_spectator_first_slot)(void* user, int zero);
    void (*local_set_memcard)(void* user, int usable,
                              int offer);  // offer: 1, 0 withdraw, -1 unchanged
    int (*room_guest_memcards_allowed)(void* user);
    int (*room_allow_guest_memcards)(void* user, int allow);
    int (*chat_send)(void* user, const char* text);
    int (*chat_count)(void* user);
    int (*chat_message)(void* user, int index, BrannicLauncherCChatLine* out);
    int (*room_host_may_spectate)(void* user);
    int (*automatch_queue_count)(void* user);
    int (*automatch_queue_entry)(void* user, int index, BrannicLauncherCMatchQueue* out);
    int (*automatch_join)(void* user, const char* queue);  // "": the usual one
    void (*automatch_leave)(void* user);
    int (*automatch_state)(void* user);  // 0 idle, 1 queued, 2 offered, 3 accepted
    int (*automatch_seconds)(void* user);
    int (*automatch_waiting)(void* user);
    int (*automatch_match)(void* user, BrannicLauncherCMatchOffer* out);
    int (*automatch_answer)(void* user, int accept);
    const char* (*automatch_error)(void* user);
    const char* (*default_player_name)(void* user);
    void (*reserved95)(void);
    void (*reserved96)(void);
    void (*reserved97)(void);
    int (*moderation_report)(void* user, const char* message, int one, int reason,
                             const char* note);
    void (*reserved99)(void);
    void (*lan_discovery)(void* user, int where);  // 1 LAN, 2 online
    void (*reserved101)(void);
    void (*reserved102)(void);
    void (*reserved103)(void);
    void (*reserved104)(void);
    void (*reserved105)(void);
    void (*reserved106)(void);
    void (*reserved107)(void);
    void (*reserved108)(void);
    void (*reserved109)(void);
    void (*reserved110)(void);
    const char* (*matchmaking_cooldown_text)(void* user);
    int (*connection_type_count)(void* user);
    const char* (*connection_type)(void* user, int index, int* id);  // its name
    int (*connection_type_current)(void* user);
    int (*set_connection_type)(void* user, int id);
    void (*reserved116)(void);
    void (*reserved117)(void);
    int (*launch_ingest)(void* user, const char* record, char* reason, int size);  // 0: accepted
    void (*reserved119)(void);
    void (*open_hook_a)(void* user, int one);  // once a run, when the lobbies are first shown
    int (*match_relay_text)(void* user, char* out, int size);
    void (*local_set_ready)(void* user, int ready);
    int (*relay_flag)(void* user);
    void (*open_hook_b)(void* user, int one);
};

#ifdef __cplusplus
// The 1st, 27th and 118th slot behind the user data.
static_assert(offsetof(BrannicLauncherCNetplayCallbacks, lobby_default_url) == 1 * sizeof(void*));
static_assert(offsetof(BrannicLauncherCNetplayCallbacks, launch_take) == 27 * sizeof(void*));
static_assert(offsetof(BrannicLauncherCNetplayCallbacks, launch_ingest) == 118 * sizeof(void*));
static_assert(sizeof(BrannicLauncherCLobby) == 240);
#endif
