#include "spu/spu_snapshot.h"

// There is no state to keep yet.

uint32_t spu_snapshot_bytes() {
    return 0;
}
int spu_snapshot_len_ok(uint32_t length) {
    return length == 0;
}
int spu_snapshot_write(void*) {
    return 1;
}
int spu_snapshot_read(const void*, uint32_t length) {
    return length == 0;
}

uint32_t spu_cd_snapshot_bytes() {
    return 0;
}
int spu_cd_snapshot_write(void*) {
    return 1;
}
int spu_cd_snapshot_read(const void*, uint32_t length) {
    return length == 0;
}
