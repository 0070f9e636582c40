#include "input/serial_snapshot.h"

// There is no state to keep yet.

uint32_t sio_snapshot_bytes() {
    return 0;
}
int sio_snapshot_write(void*) {
    return 1;
}
int sio_snapshot_validate(const void*, uint32_t length) {
    return length == 0;
}
int sio_snapshot_read(const void*, uint32_t length) {
    return length == 0;
}
void sio_snapshot_section_ends(SioSnapshotEnds* ends) {
    *ends = {};
}
