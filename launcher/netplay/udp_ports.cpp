#include "launcher/netplay/udp_ports.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <charconv>

namespace {

constexpr int LAST_PORT = 65535, USUAL_TRIES = 32;
constexpr char ANY_ADDRESS[] = "0.0.0.0";

bool is_port(int port) {
    return port >= 1 && port <= LAST_PORT;
}

}  // namespace

bool launcher_udp_port_available(int port) {
    if (!is_port(port)) {
        return false;
    }
    const int socket_fd = socket(AF_INET, SOCK_DGRAM, 0);
    if (socket_fd < 0) {
        return false;
    }
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_ANY);
    address.sin_port = htons(uint16_t(port));
    const bool free =
        bind(socket_fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(socket_fd);
    return free;
}

int launcher_udp_find_free_port(int start, int tries) {
    start = is_port(start) ? start : NETPLAY_HOST_PORT;
    tries = tries > 0 ? tries : USUAL_TRIES;
    for (int port = start; port <= LAST_PORT && port - start < tries; ++port) {
        if (launcher_udp_port_available(port)) {
            return port;
        }
    }
    return -1;
}

std::string launcher_udp_prepare_guest_bind() {
    const int port = launcher_udp_find_free_port(NETPLAY_HOST_PORT + 1, USUAL_TRIES);
    return port < 0 ? "" : launcher_endpoint_with_port("", port);
}

int launcher_endpoint_port(std::string_view endpoint) {
    const size_t colon = endpoint.rfind(':');
    int port = 0;
    if (colon != std::string_view::npos) {
        std::from_chars(endpoint.data() + colon + 1, endpoint.data() + endpoint.size(), port);
    }
    return is_port(port) ? port : NETPLAY_HOST_PORT;
}

std::string launcher_endpoint_with_port(std::string_view endpoint, int port) {
    if (!is_port(port)) {
        return "";
    }
    const std::string_view host = endpoint.substr(0, endpoint.rfind(':'));
    return std::string(host.empty() ? ANY_ADDRESS : host) + ":" + std::to_string(port);
}
