// What the files that bring a session up share with each other. Only session_*.cpp include this.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "app/launch_state.h"

// An internal resolution for the log.
std::string resolution_label(int code);

// What is open of the host, to be closed again at the end.
struct OpenedOutput {
    uint32_t audio_device = 0;
    bool resampler = false;
};

extern OpenedOutput g_opened_output;
void close_host_audio();

// Says which disc of a multi-disc game the drive holds, and keeps the player's choice when he
// changes it. The record must live as long as the session.
void install_disc_change_hook(LaunchState& launch);

// Starts the match that launcher, command line or environment ask for; the exit status when it
// cannot be played. Without such a wish it does nothing.
std::optional<int> start_netplay(LaunchState& launch);

// Waits until every player of the match is there, and puts in force what all of them must share.
void join_match();
