// What the files that bring a session up share with each other. Only session_*.cpp include this.
#pragma once

#include <optional>
#include <string>

#include "app/launch_state.h"

// An internal resolution for the log.
std::string resolution_label(int code);

// Names on the terminal what was set for the picture and does nothing in this session, and why.
void report_idle_wishes();

void close_host_audio();  // does nothing the second time

// What PSX_LOAD_SLOT holds for a program that goes on where another one ended.
inline constexpr char LOAD_AFTER_RESTART[] = "restart";

// Starts the match that launcher, command line or environment ask for; the exit status when it
// cannot be played. Without such a wish it does nothing.
std::optional<int> start_netplay(LaunchState& launch);

// Waits until every player of the match is there, and puts in force what all of them must share.
void join_match();
