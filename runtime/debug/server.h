// The debug server: a tool on this machine connects, sends one command as a line of JSON and gets
// the answer. A thread of its own talks to the tools; the commands (debug/commands/) run on the
// emulation thread whenever that one polls, so nothing that a tool does holds up a frame.
//
// The game itself never opens it. The developers' program does: tools/inspect.
#pragma once

#include <stdint.h>

// Listens on this port of the loopback interface (0 or less: 4370) and arms the recorders that only
// tools read. A port that is taken is reported, and the program goes on without the server.
void debug_server_init(int port);

// The same as soon as there is a CPU to look at, before it runs. Called before start-up.
void debug_server_open_with_cpu(int port);
void debug_server_cpu_is_ready(void);

// The emulation thread won't come back to the command that it runs.
void debug_server_abandon_request(const char* error);

// Ends the program as soon as the client has its answer.
void debug_server_quit_after_answer(void);

// Any thread -----------------------------------------------------------------------------------

// Whether tools can reach the server, at which port, and the errno that kept it from listening.
// Each pointer may be null.
void debug_server_get_status(int* listening, int* port, int* error);

uint64_t debug_server_get_tcp_stall_ms(void);  // spent on sending answers
uint32_t debug_server_get_tcp_drops(void);     // clients sent away
