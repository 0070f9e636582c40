#include "netplay/start_trace.h"

int psx_start_bisect_enabled() {
    return 0;
}
int psx_start_bisect_no_gc_update_in_admit() {
    return 0;
}
int psx_start_bisect_no_tiphold_capture() {
    return 0;
}
int psx_start_bisect_no_catchup() {
    return 0;
}
int psx_start_bisect_no_replay_produce() {
    return 0;
}
int psx_start_bisect_spin_log() {
    return 0;
}
void psx_start_bisect_log(const char*, uint32_t, int, int, int, int, int, int, int) {}
int psx_start_consumer_enabled() {
    return 0;
}
uint32_t psx_start_consumer_offline_frame() {
    return 0;
}
void psx_start_consumer_note(int, uint32_t, uint16_t) {}
