#include "frontend/host_output.h"

HostOutput g_host_output;
SessionFacts g_session_facts;
