#include "netplay/session_control.h"

void netplay_barrier_admit(int) {}
void netplay_soft_exit(const char*) {}
void netplay_start_failure(int, const PsxNetplayConfig*) {}
void apply_netplay_local_viewport_aspect(int) {}

bool netplay_commit_mods(const std::filesystem::path&, std::string*) {
    return true;
}

std::string expected_serial_for_disc(const std::filesystem::path&,
                                     const std::string& default_serial) {
    return default_serial;
}

TessaruneV4::NetplayDiscExpect netplay_expect_for_disc(const std::filesystem::path&) {
    return {};
}
