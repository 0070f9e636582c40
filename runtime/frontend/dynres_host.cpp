#include "frontend/dynres_host.h"

void dynres_setup() {}
