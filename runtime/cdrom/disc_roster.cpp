#include "cdrom/disc_roster.h"

void cdrom_disc_roster_set(const char* const*, int, int) {}
int cdrom_disc_roster_count(void) {
    return 0;
}
const char* cdrom_disc_roster_path(int) {
    return nullptr;
}
int cdrom_disc_selected(void) {
    return 0;
}
bool cdrom_disc_select(int) {
    return false;
}
void debug_force_cd_reinsert(void) {}
