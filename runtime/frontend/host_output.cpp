#include "frontend/host_output.h"

#include "frontend/hooks.h"

HostOutput g_host_output;
SessionFacts g_session_facts;

int psx_session_players() {
    return g_session_facts.players;
}
