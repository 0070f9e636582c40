// What netplay adds to a session of this process: admission of each frame, the end of a match with
// its reason, mods and discs of a match. Emulation thread only.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "cdrom/disc_identity.h"
#include "launcher/launcher_api.h"
#include "netplay/netplay.h"

// Returns once the next frame may run; at once without a session. `pad_override` is a button word,
// or -1 to sample the local devices.
void netplay_barrier_admit(int pad_override);

// Ends the match: with the program, status 0, or back to its lobby. Then it returns while the guest
// doesn't run yet. `reason` is a literal: where the program was left, for the run report.
void netplay_soft_exit(const char* reason);

// Prints why the match could not start, and keeps the sentence for netplay_exit_text.
void netplay_start_failure(int code, const PsxNetplayConfig* config);

// What the player should read about the end of the match; null when nothing is known.
const char* netplay_exit_text(void);

// Shows the local half of a split screen, in the shape that the game's configuration wants.
void apply_netplay_local_viewport_aspect(int requested);

// The player came from the launcher's lobby and goes back there when the session ends. Without this
// a request to return to it is not followed.
extern bool g_returns_to_lobby;

// The match sets the pace of the picture, not the display, until it ends.
extern bool g_match_sets_pace;

// What the game's configuration says of matches with a split screen. Start-up fills it.
enum class LocalViewAspect { NONE, WIDE, ULTRAWIDE, FIXED, ADAPTIVE };
struct LocalView {
    bool split = false;  // left and right half
    LocalViewAspect aspect = LocalViewAspect::NONE;
};
extern LocalView g_local_view;

// The frames of a match, while PSX_NETPLAY_TIMING is set; times in ticks of the performance
// counter.
struct NetplayTiming {
    uint64_t waited = 0;   // for the other players
    uint64_t between = 0;  // ... from one admission to the next wait
    uint64_t last_admission = 0;
    uint32_t admissions = 0;
};
extern NetplayTiming g_netplay_timing;
bool netplay_timing_wanted();

// Commits the mods of a match for the disc; false with the reason.
bool netplay_commit_mods(const std::filesystem::path& disc, std::string* error);

// What the game's configuration says of single discs of its set. Start-up fills it.
struct DiscRules {
    std::vector<std::string> discs;         // the images of the set
    std::vector<std::string> serials;       // one for each disc; empty or missing: the game's
    std::vector<std::string> fingerprints;  // tables of contents, the same
    TessaruneV4::NetplayDiscExpect defaults;
};

extern DiscRules g_disc_rules;

// Places of discs in a set, from 0; -1: not in it. Images of one name may lie in folders of their
// own; a copy that lies elsewhere counts as the first disc of its name.
int place_of_image(const std::vector<std::string>& set, const std::filesystem::path& image);
int roster_index_for_disc(const std::vector<std::string>& set, const std::filesystem::path& disc);
bool have_one_name(const std::filesystem::path& disc, const std::filesystem::path& other);

std::string expected_serial_for_disc(const std::filesystem::path& disc,
                                     const std::string& default_serial);
// Whether the disc is the expected one or another of the game's set; without an expected serial any
// is.
bool is_disc_of_game(const TessaruneV4::DiscIdentity& disc, const std::string& expected);
TessaruneV4::NetplayDiscExpect netplay_expect_for_disc(const std::filesystem::path& disc);

// ---- A match from the launcher's lobby ----
//
// A match that players have settled in the launcher's lobby, on its way to the game: the lobby
// fills the record, the launcher hands it over unread, start-up plays it. Emulation thread only.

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
