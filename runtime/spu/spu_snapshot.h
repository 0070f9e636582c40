// The sound processor in save states: registers and voices (section 9) and queued CD audio (section
// 21). Sound RAM travels as it is. Results are 1 on success. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

uint32_t spu_snapshot_bytes(void);
int spu_snapshot_len_ok(uint32_t length);
int spu_snapshot_write(void* buffer);
int spu_snapshot_read(const void* data, uint32_t length);

uint32_t spu_cd_snapshot_bytes(void);
int spu_cd_snapshot_write(void* buffer);
int spu_cd_snapshot_read(const void* data, uint32_t length);

PSX_C_END
