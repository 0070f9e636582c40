#include "mods/host_requests.h"

void psx_host_enh_reset() {}
void psx_host_enh_requests(PsxHostEnhRequests* requests) {
    *requests = {};
}
void psx_host_enh_set_live_applier(void (*)()) {}
void psx_host_enh_set_resolution_applier(int (*)()) {}
int psx_mod_internal_resolution_request() {
    return 0;
}
void psx_mod_internal_resolution_reset() {}
