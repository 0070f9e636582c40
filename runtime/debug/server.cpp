#include "debug/server.h"

#include "debug/hooks.h"

int g_debug_server_running = 0;

void debug_server_serve_request() {}
void debug_server_shutdown() {}

void debug_server_get_status(int* listening, int* port, int* error) {
    constexpr int DEFAULT_PORT = 4370;
    const auto put = [](int* out, int value) {
        if (out) {
            *out = value;
        }
    };
    put(listening, 0);
    put(port, DEFAULT_PORT);
    put(error, 0);
}

uint64_t debug_server_get_tcp_stall_ms() {
    return 0;
}

uint32_t debug_server_get_tcp_drops() {
    return 0;
}
