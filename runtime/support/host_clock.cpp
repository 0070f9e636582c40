#include "support/host_clock.h"

#include <cerrno>
#include <ctime>

#include <algorithm>

uint64_t psx_host_mono_us() {
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC, &now) != 0) {
        return uint64_t(std::time(nullptr)) * 1000000;
    }
    return uint64_t(now.tv_sec) * 1000000 + uint64_t(now.tv_nsec) / 1000;
}

uint64_t psx_host_mono_ms() {
    return psx_host_mono_us() / 1000;
}

void psx_host_sleep_micros(uint64_t microseconds) {
    if (microseconds == 0) {
        return;
    }
    timespec left = {time_t(microseconds / 1000000), long(microseconds % 1000000) * 1000};
    while (nanosleep(&left, &left) != 0 && errno == EINTR) {
    }
}

void psx_host_sleep_ms(uint32_t milliseconds) {
    psx_host_sleep_micros(std::min<uint64_t>(milliseconds, 1000000) * 1000);
}
