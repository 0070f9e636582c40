#include "netplay/session_control.h"

#include <cstdio>

#include "support/ascii.h"

void netplay_barrier_admit(int) {}
void netplay_soft_exit(const char*) {}
void netplay_start_failure(int code, const PsxNetplayConfig* config) {
    std::fprintf(stderr,
                 "tessarune: netplay start failed (%d) — This build has no netplay: it was built "
                 "without the netplay library. (slot=%d bind=%s peer=%s)\n",
                 code, config->slot, config->bind, config->peer);
}
void apply_netplay_local_viewport_aspect(int) {}

bool netplay_commit_mods(const std::filesystem::path&, std::string*) {
    return true;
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
