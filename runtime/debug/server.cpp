#include "debug/server.h"

#include "debug/hooks.h"
#include "support/c_results.h"

int g_debug_server_running = 0;

void debug_server_serve_request() {}
void debug_server_shutdown() {}

void debug_server_get_status(int* listening, int* port, int* error) {
    constexpr int DEFAULT_PORT = 4370;
    set_result(listening, 0);
    set_result(port, DEFAULT_PORT);
    set_result(error, 0);
}

uint64_t debug_server_get_tcp_stall_ms() {
    return 0;
}

uint32_t debug_server_get_tcp_drops() {
    return 0;
}
