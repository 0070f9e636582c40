// What the drive did: rings of the last port accesses, commands, sectors, delivery times and read
// bursts, for the debug server and reports. Recording is always on and never changes what the guest
// sees. Emulation thread only.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "support/c_linkage.h"

// Rings hold entry n in slot n modulo their size.
enum {
    CDROM_TRACE_ENTRIES = 65536,
    CDROM_COMMAND_ENTRIES = 8192,
    CDROM_SECTOR_ENTRIES = 8192,
    CDROM_TIMING_RECORDS = 4096,
    CDROM_BURSTS = 128
};

// `kind`: C command run (value), X second response dropped (its command) or XA sector filtered out
// (coding), R port read, W port write, Q command queued, I response stored (type), f ... while its
// type is masked, F interrupt raised (type), N drive reset (disc present), M disc mounted
// (argument: its number), O lid opened (cycles) or a sector delivered over unread data (position),
// P sector lost (LBA), A XA sector played, a XA coding unknown, D DMA word, H resident read
// (argument: LBA), S sector read (LBA), s subheader of a sector not delivered, w lid closed (disc
// present), d CD audio sector (LBA, extra: track).
typedef struct CdromTraceEntry {
    uint64_t sequence;
    uint32_t argument;  // the port of R and W
    uint32_t value;
    uint32_t function;  // guest function that runs
    uint32_t store_pc;  // guest address of the last store
    uint32_t frame;
    uint32_t i_stat;
    char kind;
    uint8_t extra;
    uint8_t index, status, irq_enable, irq_flag;
    uint8_t param_count, response_pos, response_count;
    uint8_t data_waits;  // unread bytes in the data FIFO
    uint8_t request, mode, pending_command, pending, reading, read_command;
    int32_t data_pos, data_length;
    int32_t pending_cycles;  // to the second response; 0 for none
    int32_t sector_countdown;
} CdromTraceEntry;

typedef struct CdromCommandEntry {
    uint64_t sequence;
    uint64_t cycle;
    uint32_t frame;
    uint32_t function;
    uint32_t store_pc;
    uint32_t i_stat;
    char kind;  // C run, with its first response; Q queued
    uint8_t command;
    uint8_t param_count;
    uint8_t params[16];
    uint8_t status, request, irq_enable, irq_flag, mode;
    uint8_t setloc_minute, setloc_second, setloc_frame;
    uint8_t read_minute, read_second, read_frame;
    uint8_t read_command, reading;
    uint8_t pending_command, pending;
    uint8_t queued_command, queued;
    uint8_t response_count;
    uint8_t response[16];
} CdromCommandEntry;

typedef struct CdromSectorEntry {
    uint64_t sequence;
    int32_t lba;
    int32_t size;  // bytes placed: 2048, 2060 or 2340
    uint32_t frame;
    uint8_t drive_mode;
    uint8_t has_header;
    uint8_t sector_mode;
    uint8_t subheader[4];  // file, channel, submode, coding
    uint8_t placed;        // went to the guest
    uint8_t played;        // decoded as XA audio
    uint8_t consumed;      // played or dropped
    uint16_t captured;     // valid bytes below
    uint8_t bytes[128];
} CdromSectorEntry;

enum {
    CDROM_TIMING_DATA = 0x01,
    CDROM_TIMING_DMA = 0x02,  // taken by a transfer that ran already
    CDROM_TIMING_DEFERRED = 0x04,
    CDROM_TIMING_LOST = 0x08,
    CDROM_TIMING_STORED = 0x10,
    CDROM_TIMING_RAISED = 0x20
};

// One sector that came due in a read stream, with its way to the guest in guest cycles.
typedef struct CdromTimingRecord {
    uint64_t sequence;
    uint64_t scheduled;
    uint64_t actual;
    uint64_t stored;  // its response was made
    uint64_t raised;  // ... and the interrupt raised
    uint32_t frame;
    int32_t lba;
    uint8_t flags;
} CdromTimingRecord;

// Data sectors less than half a second apart.
typedef struct CdromBurst {
    int32_t first_frame, last_frame;
    int64_t first_ms, last_ms;  // of a monotonic clock
    int32_t sectors;
    int32_t rate;     // sectors per frame of the warm route, else of the instant mode
    int32_t divisor;  // 0 on a warm route
} CdromBurst;

typedef struct CdromDebugState {
    uint64_t trace_count;
    uint8_t index, status, request, irq_enable, irq_flag, mode;
    uint8_t setloc_minute, setloc_second, setloc_frame;
    uint8_t pending_command, queued_command, queued, queued_param_count;
    int32_t has_disc;
    int32_t param_count, response_pos, response_count;
    int32_t data_pos, data_waits, data_length;
    int32_t reading, read_minute, read_second, read_frame;
    uint8_t read_command, filter_file, filter_channel, muted;
    int32_t sector_countdown;
    int32_t irq_cycles;
    int32_t pending, pending_cycles, pending_armed;
    int32_t speed_divisor;
    int32_t i_stat;
    int32_t delivered_lba;
    int32_t last_length, last_frame;
    uint8_t last_drive_mode, last_has_header;
    uint64_t deferred, lost, empty_reads, ring_overruns, consumer_waits, consumer_wait_cycles;
    uint8_t dataready_deferred;
} CdromDebugState;

typedef struct CdromLastSector {
    int32_t data_waits, data_pos, data_length;  // of the data FIFO
    int32_t lba, length, frame;
    uint8_t drive_mode, has_header;
} CdromLastSector;

PSX_C_BEGIN

// Give the ring and return how many entries were ever written.
uint64_t cdrom_debug_get_trace(const CdromTraceEntry** ring);
uint64_t cdrom_debug_get_command_history(const CdromCommandEntry** ring);
uint64_t cdrom_debug_get_sector_history(const CdromSectorEntry** ring);
void cdrom_debug_clear_trace(void);
void cdrom_debug_clear_command_history(void);
void cdrom_debug_clear_sector_history(void);

void cdrom_debug_snapshot(CdromDebugState* state);

// Copies up to `length` bytes of the last sector; returns how many. `info` may be null.
int cdrom_debug_copy_last_sector(int offset, int length, uint8_t* out, CdromLastSector* info);

// `cdrom_timing_record` is false for a record that does not exist or was overwritten.
uint64_t cdrom_timing_total(void);
bool cdrom_timing_record(uint64_t n, CdromTimingRecord* record);

// Statistics since the last reset, as JSON members without braces; returns their length.
void cdrom_timing_reset(void);
int cdrom_timing_stats_json(char* buffer, size_t size);

// Newest first; returns how many were copied.
int cdrom_get_bursts(CdromBurst* bursts, int max);
uint32_t cdrom_get_burst_total(void);

uint64_t cdrom_get_dataready_fires(void);  // interrupts for data sectors

PSX_C_END
