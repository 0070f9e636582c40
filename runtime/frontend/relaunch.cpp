#include "frontend/relaunch.h"

#include <cerrno>

void psx_relaunch_self(int, char**) {
    errno = ENOSYS;
}
