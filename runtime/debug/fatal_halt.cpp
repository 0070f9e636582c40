#include <SDL3/SDL.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "app/notices.h"
#include "app/shutdown.h"
#include "debug/freeze_dump.h"
#include "debug/hooks.h"
#include "debug/run_report.h"
#include "debug/server.h"
#include "frontend/host_output.h"
#include "support/assertions.h"
#include "support/host_clock.h"

std::atomic<const char*> g_psx_fatal_reason;

namespace {

bool window_closed() {
    bool closed = false;
    for (SDL_Event event; SDL_PollEvent(&event);) {
        closed |= event.type == SDL_EVENT_QUIT;
    }
    return closed;
}

// Whoever looks for the fault can still ask what happened.
void serve_debugger() {
    int listening = 0, port = 0;
    debug_server_get_status(&listening, &port, nullptr);
    if (!listening) {
        return;
    }
    std::fprintf(stderr,
                 "FATAL: %s — emulation halted; TCP debug server stays live on port %d for "
                 "post-mortem ring queries.\n",
                 g_psx_fatal_reason.load(), port);
    debug_server_abandon_request(g_psx_fatal_reason);
    while (!psx_end_requested() && !window_closed()) {
        debug_server_poll(0);
        psx_host_sleep_ms(1);
    }
}

// One sentence on the screen, in place of a window that vanishes.
void tell_player() {
    int listening = 0, port = 0;
    debug_server_get_status(&listening, &port, nullptr);
    if (listening || !g_host_output.window || !on_emulation_thread()) {
        return;  // somebody is looking already, or nothing can be shown from here
    }
    std::error_code unknown;
    const auto report = std::filesystem::current_path(unknown) / "psx_last_run_report.json";
    show_notice(
        Notice::WARNING, "The game has stopped",
        "The game has stopped, as its own code ran into an error. What happened stands in " +
            report.string());
}

}  // namespace

void psx_fatal_halt(const char* message) {
    const char* none = nullptr;
    if (!g_psx_fatal_reason.compare_exchange_strong(none, message ? message : "(fatal)")) {
        std::_Exit(EXIT_FAILURE);  // a step of the ending below has failed in its turn
    }
    const char* reason = g_psx_fatal_reason;
    std::fflush(stdout);
    std::fprintf(stderr, "FATAL: %s\n", reason);
    write_run_report(reason, ReportFrom::PROGRAM);
    freeze_heartbeat_fatal_dump();
    tell_player();
    serve_debugger();
    psx_limit_ending();
    end_program(EXIT_FAILURE);
}
