// Which UDP ports of this machine are free, and texts of the form "host:port". A port that was free
// may be taken a moment later. Any thread.
#pragma once

#include <string>
#include <string_view>

constexpr int NETPLAY_HOST_PORT = 7777;  // guests on the same machine take the next ones

bool launcher_udp_port_available(int port);

// The first free one of `tries` ports; -1 when there is none. 0 or less tries are 32.
int launcher_udp_find_free_port(int start, int tries);

// Where a guest listens; "" when no port is free.
std::string launcher_udp_prepare_guest_bind();

int launcher_endpoint_port(std::string_view endpoint);  // NETPLAY_HOST_PORT when it names none

// The same host with another port; "" for a port that doesn't exist.
std::string launcher_endpoint_with_port(std::string_view endpoint, int port);
