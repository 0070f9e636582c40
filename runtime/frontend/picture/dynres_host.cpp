#include "frontend/picture/dynres_host.h"

void dynres_setup() {}
void dynres_step() {}
void dynres_settle() {}
