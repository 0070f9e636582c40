#include "app/launch_state.h"

HostMode g_host_mode;
