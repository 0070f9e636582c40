// The state of the CD-ROM drive and what the drive's source files share. Everybody else uses
// cdrom_ports.h.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>

#include "cdrom/cdrom_trace.h"
#include "cdrom/disc_access.h"
#include "cdrom/sector_codes.h"
#include "cdrom/xa_audio.h"

namespace cdrom {

constexpr int32_t SECTOR_CYCLES = 451584;  // at single speed, 75 sectors a second
constexpr uint32_t LID_CYCLES = 67737600;  // two seconds
constexpr int WHOLE_SECTOR = 2340;         // a raw sector without its sync pattern
constexpr int USER_DATA = 2048;
constexpr int RAW_SECTOR = 2352;

enum Status : uint8_t {
    STATUS_ERROR = 0x01,
    STATUS_MOTOR = 0x02,
    STATUS_SEEK_ERROR = 0x04,
    STATUS_ID_ERROR = 0x08,
    STATUS_SHELL_OPEN = 0x10,
    STATUS_READING = 0x20,
    STATUS_SEEKING = 0x40,
    STATUS_PLAYING = 0x80
};

enum Mode : uint8_t {
    MODE_AUTO_PAUSE = 0x02,  // stop at the end of an audio file or track
    MODE_REPORT = 0x04,      // tell the position while CD audio plays
    MODE_FILTER = 0x08,      // only the XA audio that Setfilter names
    MODE_WHOLE_SECTOR = 0x20,
    MODE_XA = 0x40,  // XA audio goes to the speakers
    MODE_DOUBLE_SPEED = 0x80
};
// A stream with one of these may carry a movie, which keeps the console's pace.
constexpr uint8_t MODE_REAL_TIME = MODE_FILTER | MODE_XA;

enum Interrupt : uint8_t {
    NO_INTERRUPT = 0,
    DATA_READY = 1,
    COMPLETE = 2,
    ACKNOWLEDGE = 3,
    DATA_END = 4,
    FAULT = 5
};

enum Command : uint8_t {
    GETSTAT = 0x01,
    SETLOC = 0x02,
    PLAY = 0x03,
    READ_N = 0x06,
    MOTOR_ON = 0x07,
    STOP = 0x08,
    PAUSE = 0x09,
    INIT = 0x0A,
    MUTE = 0x0B,
    DEMUTE = 0x0C,
    SETFILTER = 0x0D,
    SETMODE = 0x0E,
    GETPARAM = 0x0F,
    GETLOC_L = 0x10,
    GETLOC_P = 0x11,
    GET_TN = 0x13,
    GET_TD = 0x14,
    SEEK_L = 0x15,
    SEEK_P = 0x16,
    SELF_TEST = 0x19,
    GET_ID = 0x1A,
    READ_S = 0x1B,
    READ_TOC = 0x1E
};

// A sector as the guest gets it: 2048, 2060 or 2340 bytes; length 0 for none.
struct Sector {
    std::array<uint8_t, WHOLE_SECTOR> bytes{};
    int32_t length = 0;
    int32_t taken = 0;  // bytes read, or all of them once the ring handed the sector over

    bool waits() const { return taken < length; }
};

struct Volumes {  // left to left, left to right, ...; 0x80 is the full volume
    uint8_t ll = 0x80, lr = 0, rl = 0, rr = 0x80;
    bool operator==(const Volumes&) const = default;
};

// Deadlines are guest cycles; 0 stands for none. Positions on the disc are LBAs.
struct Drive : CdromRegisters {
    Drive() : CdromRegisters{} { irq_enable = 0x1F; }

    CdromBytes params{};
    CdromBytes response{};
    int32_t response_pos = 0;
    uint8_t filter_file = 0, filter_channel = 0;
    uint8_t muted = 0;
    Volumes staged, applied;

    // The response's way to the interrupt controller.
    uint64_t irq_deadline = 0;
    int32_t irq_raised = 0;
    int32_t irq_seq = 0, irq_seq_raised = 0;

    // The second response of a command, and a command written before the last acknowledgement.
    int32_t pending = 0;
    int32_t pending_armed = 0;
    uint64_t pending_deadline = 0;
    int32_t queued = 0;
    CdromBytes queued_params{};

    // Where to read.
    int32_t setloc_lba = -1;
    int32_t setloc_pending = 0;  // not yet taken up by a read or seek
    int32_t setloc_far = 0;
    int32_t read_time = 0;  // the head, in frames since disc time 0

    // The read stream.
    int32_t reading = 0;
    int32_t sector_countdown = 0;
    uint64_t sector_deadline = 0;
    int32_t consumer_wait = 0;
    int32_t data_end_pending = 0;
    std::array<Sector, 8> ring;
    uint32_t ring_read_slot = 0, ring_write_slot = 0;
    Sector fifo;

    // A sector that came while the last interrupt was not acknowledged yet.
    uint8_t dataready_deferred = 0;
    uint8_t dataready_status = 0;
    uint32_t dataready_slot = 0;
    uint64_t dataready_deadline = 0;

    // The last sector read.
    int32_t delivered_lba = -1;
    Sector last;
    int32_t last_frame = 0;
    CdromSectorHeader header{};

    // XA audio.
    int32_t xa_active = 0;
    uint8_t xa_file = 0xFF, xa_channel = 0xFF, xa_coding = 0xFF;
    XaHistory xa_history;

    // CD audio.
    int32_t cdda_playing = 0;
    int32_t cdda_track = 0;
    int32_t cdda_lba = 0;  // also where a paused track goes on; 0: nowhere
    int32_t cdda_countdown = 0;
    int32_t cdda_end_pending = 0;
    uint64_t cdda_sectors = 0;

    // The lid.
    bool lid_open = false;
    bool shell_opened = false;  // told once more after the lid was closed
    bool lid_irq_pending = false;
    uint64_t lid_close_deadline = 0;

    int32_t read_lba() const { return read_time - LEAD_IN_FRAMES; }
    bool wants_data() const { return (request & 0x80) != 0; }
    bool has_mode(uint8_t bits) const { return (mode & bits) != 0; }
    // Films and sound do in every mode; data may come sooner.
    bool keeps_console_pace() const { return xa_active || has_mode(MODE_REAL_TIME); }
    int32_t at_speed(int32_t single_speed_cycles) const {
        return has_mode(MODE_DOUBLE_SPEED) ? single_speed_cycles / 2 : single_speed_cycles;
    }
};

extern Drive drive;
extern PsxDisc* disc;  // null for none
extern uint64_t stream_generation;

uint64_t now();

// Cycles from now, 0 when the deadline has passed or there is none; at most INT32_MAX.
int32_t cycles_until(uint64_t deadline);

// ---- cdrom_ports.cpp: responses and the lid ----

void respond(Interrupt type, std::initializer_list<uint8_t> bytes);
void present_interrupt();
void open_lid();  // it closes again after LID_CYCLES
void change_disc(const char* path);

// ---- cdrom_commands.cpp: what each command does ----

void start_command(uint8_t command, const CdromBytes& params);
bool finish_command(uint8_t command);          // its second response; false: it has none
uint32_t track_lba(const CdromBytes& params);  // GetTD's: 0 and 0xAA are the lead-out
void stop_everything();                        // whatever the drive was doing for the guest
void learn_console_region();                   // from the mounted disc, for GetID

// ---- cdrom_stream.cpp: the read stream ----

void start_read_stream(Command command);
void stop_read_stream();
void empty_buffers();          // sector ring and data FIFO; the guest no longer wants data
void refill_fifo(bool again);  // `again`: also with a sector that was handed over before
void deliver_sector(const uint8_t* raw);  // the one under the head; null reads it from the disc
void deliver_deferred_sector();
void deliver_data_end();
void advance_stream(uint32_t cycles);
void schedule_next_sector();
bool guest_is_behind();  // it has not taken the last interrupt or sector yet

// ---- cdrom_audio.cpp ----

void reset_xa();          // and what waits to be heard
void forget_xa_stream();  // the decoder only
// False: an unknown coding.
bool play_xa_sector(const uint8_t* raw, const CdromSectorHeader& header, int32_t lba);
void start_cdda(uint32_t track, uint32_t lba);
void stop_cdda();
void advance_cdda(uint32_t cycles);

// ---- cdrom_speed.cpp ----

struct Speed {
    int32_t divisor = 1;  // of the delays of data reads and seeks; 0 for the instant mode
    int32_t game = 1;     // the divisor once the game proper runs
    int32_t instant_rate = 32;
};
extern Speed speed;

int32_t scaled_cycles(int32_t console_cycles);  // for seeks and the motor
int32_t stream_cycles(int32_t console_cycles);  // for the sectors of the read stream
bool is_hurried();                              // sectors may come sooner than the console's
void note_setloc(int32_t lba);
void disarm_warm_routes();
void reset_speed();  // the console's, until the game has started
bool on_warm_route();
void note_warm_route_wait(uint32_t cycles);
void note_warm_route_sector();
int32_t burst_rate();

// ---- cdrom_trace.cpp ----

struct Delays {
    uint64_t cycles = 0, count = 0, longest = 0;

    void add(int64_t delay) {
        cycles += uint64_t(delay);
        ++count;
        longest = std::max(longest, uint64_t(delay));
    }
    uint64_t average() const { return count ? cycles / count : 0; }
};

struct Counters : CdromCounters {
    uint64_t stream_starts = 0;
    Delays read_start, pause, seek, motor, stop;
    uint64_t dataready = 0;
};
extern Counters counters;

void trace(char kind, uint32_t argument = 0, uint32_t value = 0, uint8_t extra = 0);
void record_command(char kind, uint8_t command, const CdromBytes& params);
void record_sector(bool placed, bool played);  // the last one
void record_burst_sector();
void note_empty_read();  // counts when the guest asks for data that waits in the ring
int32_t current_frame();

// The timing record of a sector, from the moment when it is due to its interrupt.
void time_sector_due();
void time_sector_deferred();  // the one deferred before is lost
void time_sector_taken_by_dma();
void time_response_stored(bool was_deferred);
void time_interrupt_raised();

}  // namespace cdrom
