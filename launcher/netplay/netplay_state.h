// What the netplay pages know beyond the host's answers. Part of the launcher's model; window
// thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum class NetplayMode { LAN = 1, ONLINE };  // as lan_discovery counts them

struct HostAddress {
    std::string address, label;
};

// What a chat panel keeps between frames.
struct ChatInput {
    std::string words;
    uint32_t last_serial = 0;  // of the line that was shown last
    bool refocus = false;      // the field is to take the next letters, too
};

struct NetplayState {
    NetplayMode mode = NetplayMode::LAN;
    bool entered = false;     // the host knows that we are here
    std::string status;       // one line: what goes on, or what is wrong
    std::string news;         // the last status that was no problem
    double waits_since = -1;  // seconds: for a sign-in; below 0: for none
    bool moderation_read = false;

    // ---- Addresses. The server, the preferred address and the port outlast a run ----
    bool settings_read = false;
    std::string server;
    std::string address = "Detecting...", preferred_address, port = "7777";
    std::vector<HostAddress> addresses;  // of this machine
    std::string public_address;          // empty: not asked for yet

    // ---- Lobbies ----
    bool list_requested = false;
    std::string selected;  // the marked lobby's address; the list's rows move
    std::optional<std::string> blocked_accounts;  // as the server knows them

    // ---- Dialogs ----
    bool name_open = false, name_asked = false;
    std::string name, name_error;
    bool network_open = false;
    std::string new_server;
    bool host_open = false, host_lan = false;
    std::string room_name, room_name_error, host_password, host_error;
    std::string locked;  // address of the lobby that asks for a password; empty: none does
    bool direct_open = false;
    std::string direct_address = "127.0.0.1", direct_port = "7777";
    std::string password;   // for the one of the two dialogs that is open
    bool refused = false;   // the open dialog's field is to take letters again
    std::string match_end;  // why the match ended from which the player comes
    bool queues_open = false, moderation_open = false, report_open = false;
    struct Report {
        std::string message, player, note, error;
        int reason = 0;
    } report;

    // ---- The room ----
    bool joined_lan = false;
    std::string lan_address;  // where the joined one is
    int room_size = 2;
    struct Room {  // as the player has it on his screen; the next one begins anew
        bool settings_open = false, mods_open = false, files_open = false;
        std::optional<std::string> postponed_disc;  // the wrong one, or none, that stays for now
        std::string files_key;      // of the missing files when they were last shown
        double declines_until = 0;  // seconds: seats are not swapped before
        ChatInput chat;
    } room;

    // ---- What the host of a room decides ----
    bool match_read = false;
    int input_delay = 6, prediction = 10;  // frames
    bool delay_by_hand = false, prediction_by_hand = false, rollback = true;

    ChatInput server_chat;
};
