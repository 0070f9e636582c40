#include "netplay/session_control.h"

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "app/shutdown.h"
#include "core/cpu/scheduler.h"
#include "debug/hooks.h"
#include "mods/mod_session.h"
#include "mods/netplay_profile.h"
#include "netplay/lobby.h"
#include "settings/settings.h"
#include "support/ascii.h"

bool g_returns_to_lobby;

namespace {

struct {
    std::string_view reason;
    const char* text;
} constexpr ENDINGS[] = {
    {"netplay_boot_mismatch",
     "The match ended: the players' consoles started differently (different BIOS image or boot "
     "settings)."},
    {"netplay_peer_disconnect", "The match ended: the other player left or stopped responding."},
    {"netplay_load_failed", "The match ended: a player could not load the shared save state."},
    {"netplay_load_stall", "The match ended: loading the shared save state timed out."},
    {"netplay_link_stall", "The match ended: could not connect to the other player in time."},
    {"netplay_admit_stall", "The match ended: the players' games stopped running in step."}};

}  // namespace

void netplay_barrier_admit(int) {}

void netplay_soft_exit(const char* reason) {
    psx_crash_trace_set_exit_origin(reason);
    psx_netplay_shutdown();
    if (g_returns_to_lobby) {
        std::printf("tessarune: netplay ended (%s) — returning to lobby\n", reason);
        std::fflush(stdout);
        psx_request_return_to_lobby();
        return;
    }
    for (const auto& ending : ENDINGS) {
        if (ending.reason == reason) {
            std::fprintf(stderr, "tessarune: %s\n", ending.text);
        }
    }
    end_program(EXIT_SUCCESS);
}

void netplay_start_failure(int code, const PsxNetplayConfig* config) {
    std::fprintf(stderr,
                 "tessarune: netplay start failed (%d) — This build has no netplay: it was built "
                 "without the netplay library. (slot=%d bind=%s peer=%s)\n",
                 code, config->slot, config->bind, config->peer);
}
void apply_netplay_local_viewport_aspect(int) {}

bool netplay_commit_mods(const std::filesystem::path& disc, std::string* error) {
    const PsxLobbyMatchCaps* offer = psx_lobby_match_caps();
    const bool offered = offer && offer->valid;
    if (psx_mod_netplay_profile()) {
        const TessaruneV4::AspectRatio& own = g_settings.video.aspect_ratio;
        const int width = offered ? offer->aspect_width : own.width;
        const int height = offered ? offer->aspect_height : own.height;
        const bool known = width > 0 && height > 0;
        const uint32_t aspect = known && width * 9 == height * 21   ? 2
                                : known && width * 9 == height * 16 ? 1
                                                                    : 0;
        if (!psx_mod_netplay_set_aspect(aspect)) {
            psx_mod_netplay_set_aspect(0);
        }
        return TessaruneV4::mod_runtime_commit_netplay(disc, error);
    }
    if (!TessaruneV4::mod_runtime_netplay_content_negotiation()) {
        return TessaruneV4::mod_runtime_commit_netplay_view(disc, error);
    }
    return offered ? TessaruneV4::mod_runtime_commit_for_netplay(disc, error)
                   : TessaruneV4::mod_runtime_commit_for_direct_netplay(disc, error);
}

DiscRules g_disc_rules;

std::string disc_rule_key(const std::filesystem::path& disc) {
    return ascii_upper(disc.stem().string());
}

std::string expected_serial_for_disc(const std::filesystem::path& disc,
                                     const std::string& default_serial) {
    const auto rule = g_disc_rules.serials.find(disc_rule_key(disc));
    return rule == g_disc_rules.serials.end() ? default_serial : rule->second;
}

TessaruneV4::NetplayDiscExpect netplay_expect_for_disc(const std::filesystem::path& disc) {
    TessaruneV4::NetplayDiscExpect expect = g_disc_rules.defaults;
    const auto rule = g_disc_rules.fingerprints.find(disc_rule_key(disc));
    if (rule != g_disc_rules.fingerprints.end()) {
        expect.required_toc_fingerprint = rule->second;
    }
    return expect;
}
