// What netplay adds to a session of this process: admission of each frame, the end of a match with
// its reason, mods and discs of a match. Emulation thread only.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "cdrom/disc_identity.h"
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
    std::map<std::string, std::string> serials;       // by disc_rule_key of the image
    std::map<std::string, std::string> fingerprints;  // tables of contents, the same
    TessaruneV4::NetplayDiscExpect defaults;
};

extern DiscRules g_disc_rules;
std::string disc_rule_key(const std::filesystem::path& disc);  // upper-case name without extension

std::string expected_serial_for_disc(const std::filesystem::path& disc,
                                     const std::string& default_serial);
// Whether the disc is the expected one or another of the game's set; without an expected serial any
// is.
bool is_disc_of_game(const TessaruneV4::DiscIdentity& disc, const std::string& expected);
TessaruneV4::NetplayDiscExpect netplay_expect_for_disc(const std::filesystem::path& disc);
