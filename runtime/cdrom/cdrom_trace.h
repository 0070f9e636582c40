// What the drive did: rings of the last port accesses, commands, sectors, delivery times and read
// bursts, for the debug server and reports. Recording is always on and never changes what the guest
// sees. Emulation thread only.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

// The drive's registers, as the drive and its recorders keep them.
struct CdromRegisters {
    uint8_t index;
    uint8_t status;
    uint8_t request;  // bit 7: the guest wants data
    uint8_t irq_enable;
    uint8_t irq_flag;  // the response that waits for its acknowledgement
    uint8_t mode;
    uint8_t setloc_minute, setloc_second, setloc_frame;
    uint8_t read_command, pending_command, queued_command;
};

// ... and where the guest is.
struct CdromMoment : CdromRegisters {
    uint32_t frame;
    uint32_t function;  // guest function that runs
    uint32_t store_pc;  // guest address of the last store
    uint32_t i_stat;
};

struct CdromBytes {  // parameters or a response
    std::array<uint8_t, 16> bytes;
    int32_t count;
};

// What GetlocL tells of the last sector.
struct CdromSectorHeader {
    uint8_t drive_mode;
    uint8_t present;
    uint8_t sector_mode;
    uint8_t file, channel, submode, coding;
};

// `kind`: C command run (value), X second response dropped (its command) or XA sector filtered out
// (coding), R port read, W port write, Q command queued, I response stored (type), f ... while its
// type is masked, F interrupt raised (type), N drive reset (disc present), M disc mounted
// (argument: its number), O lid opened (cycles) or a sector delivered over unread data (position),
// P sector lost (LBA), A XA sector played, a XA coding unknown, D DMA word, H resident read
// (argument: LBA), S sector read (LBA), s subheader of a sector not delivered, w lid closed (disc
// present), d CD audio sector (LBA, extra: track).
struct CdromTraceEntry : CdromMoment {
    uint32_t argument;  // the port of R and W
    uint32_t value;
    char kind;
    uint8_t extra;
    uint8_t data_waits;  // unread bytes in the data FIFO
    uint8_t param_count, response_pos, response_count;
    uint8_t pending, reading;
    int32_t data_pos, data_length;
    int32_t pending_cycles;  // to the second response; 0 for none
    int32_t sector_countdown;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using CdromTraceRing = RecordRing<CdromTraceEntry, 65536>;

struct CdromCommandEntry : CdromMoment {
    char kind;  // C run, with its first response; Q queued
    uint64_t cycle;
    uint8_t command;
    CdromBytes params, response;
    int32_t read_time;  // of the head, in frames since disc time 0
    int32_t reading, pending, queued;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using CdromCommandRing = RecordRing<CdromCommandEntry, 8192>;

struct CdromSectorEntry {
    int32_t lba;
    int32_t size;  // bytes placed: 2048, 2060 or 2340
    uint32_t frame;
    CdromSectorHeader header;
    uint8_t placed;     // went to the guest; else played or dropped
    uint8_t played;     // decoded as XA audio
    uint16_t captured;  // valid bytes below
    uint8_t bytes[128];

    void list_fields(uint64_t number, JsonObject& to) const;
};
using CdromSectorRing = RecordRing<CdromSectorEntry, 8192>;

enum {
    CDROM_TIMING_DATA = 0x01,
    CDROM_TIMING_DMA = 0x02,  // taken by a transfer that ran already
    CDROM_TIMING_DEFERRED = 0x04,
    CDROM_TIMING_LOST = 0x08,
    CDROM_TIMING_STORED = 0x10,
    CDROM_TIMING_RAISED = 0x20
};

// One sector that came due in a read stream, with its way to the guest in guest cycles.
struct CdromTimingRecord {
    uint64_t scheduled;
    uint64_t actual;
    uint64_t stored;  // its response was made
    uint64_t raised;  // ... and the interrupt raised
    uint32_t frame;
    int32_t lba;
    uint8_t flags;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using CdromTimingRing = RecordRing<CdromTimingRecord, 4096>;

// Data sectors less than half a second apart.
struct CdromBurst {
    int32_t first_frame, last_frame;
    int64_t first_ms, last_ms;  // of a monotonic clock
    int32_t sectors;
    int32_t rate;     // sectors per frame of the warm route, else of the instant mode
    int32_t divisor;  // 0 on a warm route

    void list_fields(uint64_t number, JsonObject& to) const;
};
using CdromBurstRing = RecordRing<CdromBurst, 128>;

struct CdromCounters {
    uint64_t deferred = 0, lost = 0, empty_reads = 0, ring_overruns = 0;
    uint64_t consumer_waits = 0, consumer_wait_cycles = 0;
};

struct CdromDebugState : CdromRegisters, CdromCounters {
    uint64_t trace_count;
    uint8_t queued, queued_param_count;
    int32_t has_disc;
    int32_t param_count, response_pos, response_count;
    int32_t data_pos, data_waits, data_length;
    int32_t reading, read_minute, read_second, read_frame;
    uint8_t filter_file, filter_channel, muted;
    int32_t sector_countdown;
    int32_t irq_cycles;
    int32_t pending, pending_cycles, pending_armed;
    int32_t speed_divisor;
    int32_t i_stat;
    int32_t delivered_lba;
    int32_t last_length, last_frame;
    uint8_t last_drive_mode, last_has_header;
    uint8_t dataready_deferred;
};

struct CdromLastSector {
    int32_t data_waits, data_pos, data_length;  // of the data FIFO
    int32_t lba, length, frame;
    uint8_t drive_mode, has_header;
};

const CdromTraceRing& cdrom_debug_get_trace();
const CdromCommandRing& cdrom_debug_get_command_history();
const CdromSectorRing& cdrom_debug_get_sector_history();
const CdromTimingRing& cdrom_timing_records();
const CdromBurstRing& cdrom_get_bursts();
void cdrom_debug_clear_trace();
void cdrom_debug_clear_command_history();
void cdrom_debug_clear_sector_history();

void cdrom_debug_snapshot(CdromDebugState* state);

// Copies up to `length` bytes of the last sector; returns how many. `info` may be null.
int cdrom_debug_copy_last_sector(int offset, int length, uint8_t* out, CdromLastSector* info);

// Statistics since the last reset, as JSON members without braces; returns their length.
void cdrom_timing_reset();
int cdrom_timing_stats_json(char* buffer, size_t size);

uint64_t cdrom_get_dataready_fires();  // interrupts for data sectors
