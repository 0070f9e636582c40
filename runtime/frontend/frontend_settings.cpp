#include "frontend/frontend_settings.h"

HostOutput g_host_output;
FrontendSettings g_frontend_settings;
