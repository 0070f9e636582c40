#include "cdrom/cdrom_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "cdrom/cdrom_trace.h"
#include "cdrom/disc_identity.h"
#include "cdrom/drive.h"
#include "cdrom/sector_codes.h"
#include "core/cycles.h"
#include "core/interrupts.h"
#include "debug/hooks.h"
#include "netplay/netplay.h"
#include "spu/spu_mixer.h"

// The guest writes parameters and a command, and gets a response with an interrupt some time later.
// Many commands answer twice: "understood" at once, "done" when the mechanics have moved. Both wait
// for the guest: a second response until the first was acknowledged, and a command that comes
// before that until then. A new command drops a second response that is still due.

namespace cdrom {

Drive drive;
PsxDisc* disc = nullptr;
uint64_t stream_generation = 1;

namespace {

constexpr int32_t kResponseCycles = 5000;  // from the response to its interrupt
constexpr int32_t kDeferredCycles = 500;   // from an acknowledgement to a sector that waited

constexpr int32_t kMotorCycles = 30000;
constexpr int32_t kShortSeekCycles = 2048;
constexpr int32_t kLongSeekCycles = 4 * int32_t(kSectorCycles);
constexpr int32_t kShortSeekSectors = 16;
constexpr int32_t kInitCycles = 131072;
constexpr int32_t kGetIdCycles = 33868;
constexpr int32_t kReadTocCycles = 30000000;

enum FaultCode : uint8_t { kBadArgument = 0x10, kMotorWasOn = 0x20, kNoDisc = 0x80 };

// GetID ends with four letters that tell where the console was sold. The console is taken to be
// from where its first disc is.
std::array<uint8_t, 4> letters_of(PsxDisc* disc) {
    const std::string region = disc ? TessaruneV4::disc_region(*disc) : "";
    const char last = region == "PAL" ? 'E' : region == "NTSC-J" ? 'I' : 'A';
    return {'S', 'C', 'E', uint8_t(last)};
}
std::array<uint8_t, 4> console_letters = {'S', 'C', 'E', 'A'};

uint8_t from_bcd(uint8_t value) {
    return uint8_t(value / 16 * 10 + value % 16);
}

void respond_fault(uint8_t status_bits, FaultCode code) {
    respond(kFault, {uint8_t(drive.status | status_bits), code});
}

void acknowledge() {
    respond(kAcknowledge, {drive.status});
}

void complete() {
    respond(kComplete, {drive.status});
}

void schedule_second_response(uint8_t command, int32_t cycles) {
    drive.pending = drive.pending_armed = 1;
    drive.pending_command = command;
    drive.pending_deadline = now() + uint64_t(cycles);
}

// Whatever the drive was doing for the guest ends.
void stop_everything() {
    stop_read_stream();
    stop_cdda();
    reset_xa();
}

// ---- The commands, each with its second response behind it ----

void getstat(const Bytes16&) {
    drive.status |= has_disc() ? kStatusMotor : kStatusShellOpen;
    acknowledge();
    if (!drive.lid_open && drive.shell_opened) {
        drive.shell_opened = false;
        drive.status &= ~kStatusShellOpen;
    }
}

void setloc(const Bytes16& params) {
    if (params.count < 3) {
        acknowledge();
        return;
    }
    const uint8_t minute = params.bytes[0];
    const uint8_t second = params.bytes[1];
    const uint8_t frame = params.bytes[2];
    if (minute > 0x99 || second > 0x59 || frame > 0x74 || minute % 16 > 9 || second % 16 > 9 ||
        frame % 16 > 9) {
        respond_fault(kStatusError, kBadArgument);
        return;
    }
    const int32_t from = drive.delivered_lba >= 0 ? drive.delivered_lba : drive.setloc_lba;
    drive.setloc_minute = from_bcd(minute);
    drive.setloc_second = from_bcd(second);
    drive.setloc_frame = from_bcd(frame);
    drive.setloc_lba =
        (drive.setloc_minute * 60 + drive.setloc_second) * 75 + drive.setloc_frame - kLeadInFrames;
    drive.setloc_pending = 1;
    drive.setloc_far = std::abs(drive.setloc_lba - from) > kShortSeekSectors;
    ++stream_generation;
    note_setloc(drive.setloc_lba);
    acknowledge();
}

// The track whose pregap or sectors hold the LBA; 0 for none.
uint32_t cdda_track_at(uint32_t lba) {
    uint32_t found = 0;
    for (uint32_t track = 1; track <= iso_cdda_track_count(disc); ++track) {
        if (iso_cdda_track_pregap_lba(disc, track) <= lba) {
            found = track;
        }
    }
    return found;
}

void play(const Bytes16& params) {
    if (!has_disc()) {
        respond(kFault, {uint8_t(drive.status | kStatusError)});
        return;
    }
    const uint32_t named = params.count > 0 ? from_bcd(params.bytes[0]) : 0;
    const uint32_t target = uint32_t(std::max(drive.setloc_lba, 0));
    const uint32_t track = named ? named : cdda_track_at(target);
    const bool playable =
        track != 0 && track <= iso_cdda_track_count(disc) && iso_cdda_track_is_audio(disc, track);
    if (named && !playable) {
        respond_fault(kStatusError, kBadArgument);
        return;
    }
    stop_read_stream();
    if (playable) {
        start_cdda(track, named ? iso_cdda_track_start_lba(disc, track) : target);
    }
    drive.status = (drive.status & 0x1F) | kStatusPlaying | kStatusMotor;
    acknowledge();
}

void read(Command command) {
    if (!has_disc()) {
        respond(kFault, {uint8_t(drive.status | kStatusError)});
        return;
    }
    if (drive.reading && (!drive.setloc_pending || drive.read_lba() == drive.setloc_lba)) {
        drive.setloc_pending = 0;
    } else {
        start_read_stream(command);
    }
    acknowledge();
}

void read_n(const Bytes16&) {
    read(kReadN);
}

void read_s(const Bytes16&) {
    read(kReadS);
}

// Only a restored state has a read waiting here.
void finish_read() {
    if (drive.reading) {
        deliver_sector(nullptr);
    }
}

void motor_on(const Bytes16&) {
    if (drive.status & kStatusMotor) {
        respond_fault(kStatusError, kMotorWasOn);
        return;
    }
    const int32_t delay = seek_cycles(kMotorCycles);
    counters.motor.add(delay);
    schedule_second_response(kMotorOn, delay);
    acknowledge();
}

void finish_motor_on() {
    drive.status |= kStatusMotor;
    complete();
}

void stop(const Bytes16&) {
    const int32_t delay = seek_cycles(kMotorCycles);
    counters.stop.add(delay);
    stop_everything();
    drive.status &= 0x1F;
    schedule_second_response(kStop, delay);
    acknowledge();
}

void finish_stop() {
    drive.status &= 0x1D;
    complete();
}

// The further out the head stands, the longer it takes.
int32_t pause_cycles() {
    if (!drive.reading && !(drive.status & (kStatusReading | kStatusPlaying))) {
        return 5000;
    }
    const int64_t lba = std::max(drive.reading ? drive.read_lba() : drive.delivered_lba, 0);
    const int64_t cycles = lba * 42596 / 4500 + 1124584;
    return int32_t(drive.has_mode(kModeDoubleSpeed) ? cycles : 2 * cycles);
}

void pause(const Bytes16&) {
    const int32_t delay = pause_cycles();
    counters.pause.add(delay);
    stop_everything();
    drive.status &= 0x5F;
    schedule_second_response(kPause, delay);
    acknowledge();
}

void finish_pause() {
    drive.status &= 0xDF;
    complete();
}

void init(const Bytes16&) {
    stop_everything();
    drive.status = has_disc() ? kStatusMotor : kStatusShellOpen;
    schedule_second_response(kInit, kInitCycles);
    acknowledge();
}

void mute(const Bytes16&) {
    drive.muted = 1;
    acknowledge();
}

void demute(const Bytes16&) {
    drive.muted = 0;
    acknowledge();
}

void setfilter(const Bytes16& params) {
    if (params.count >= 2) {
        drive.filter_file = params.bytes[0];
        drive.filter_channel = params.bytes[1];
        forget_xa_stream();
    }
    acknowledge();
}

void setmode(const Bytes16& params) {
    if (params.count >= 1) {
        drive.mode = params.bytes[0];
        if (!drive.has_mode(kModeXa)) {
            reset_xa();
        }
    }
    acknowledge();
}

void getparam(const Bytes16&) {
    respond(kAcknowledge,
            {drive.status, drive.mode, 0x00, drive.filter_file, drive.filter_channel});
}

void getloc_l(const Bytes16&) {
    const int32_t lba = drive.delivered_lba >= 0 ? drive.delivered_lba : drive.read_lba();
    const SectorHeader& header = drive.header;
    const auto [minute, second, frame] = disc_time(lba + kLeadInFrames);
    respond(kAcknowledge,
            {minute, second, frame, header.sector_mode ? header.sector_mode : uint8_t(2),
             header.file, header.channel, header.submode, header.coding});
}

void getloc_p(const Bytes16&) {
    const bool playing = drive.cdda_playing;
    const int32_t lba = playing ? drive.cdda_lba : drive.read_lba();
    const uint32_t track = playing ? uint32_t(drive.cdda_track) : 1;
    const int32_t start = playing ? int32_t(iso_cdda_track_start_lba(disc, track)) : 0;
    const auto relative = disc_time(lba - start);
    const auto absolute = disc_time(lba + kLeadInFrames);
    respond(kAcknowledge, {to_bcd(track), 0x01, relative[0], relative[1], relative[2], absolute[0],
                           absolute[1], absolute[2]});
}

void get_tn(const Bytes16&) {
    respond(kAcknowledge, {drive.status, 0x01, to_bcd(std::max(iso_cdda_track_count(disc), 1u))});
}

// What GetTD tells of a track: its start, or the lead-out for track 0 and 0xAA.
uint32_t track_lba(const Bytes16& params) {
    const uint8_t track = params.count > 0 ? params.bytes[0] : 0;
    return track == 0 || track == 0xAA ? iso_cdda_sector_count(disc)
                                       : iso_cdda_track_start_lba(disc, from_bcd(track));
}

void get_td(const Bytes16& params) {
    if (!has_disc()) {
        respond_fault(kStatusError, kNoDisc);
        return;
    }
    const auto time = disc_time(int64_t(track_lba(params)) + kLeadInFrames);
    respond(kAcknowledge, {drive.status, time[0], time[1]});
}

void seek(Command command) {
    if (!has_disc()) {
        respond(kFault, {uint8_t(drive.status | kStatusError | kStatusSeekError)});
        return;
    }
    const int32_t delay = seek_cycles(drive.setloc_far ? kLongSeekCycles : kShortSeekCycles);
    counters.seek.add(delay);
    stop_everything();
    ++stream_generation;
    drive.read_time = drive.setloc_lba + kLeadInFrames;
    drive.status = (drive.status & 0x3F) | kStatusSeeking;
    schedule_second_response(command, delay);
    acknowledge();
}

void seek_l(const Bytes16&) {
    seek(kSeekL);
}

void seek_p(const Bytes16&) {
    seek(kSeekP);
}

void finish_seek() {
    drive.status = (drive.status & 0x9F) | kStatusReading;
    drive.setloc_far = drive.setloc_pending = 0;
    complete();
}

void test(const Bytes16& params) {
    if (params.count > 0 && params.bytes[0] == 0x20) {  // the controller's date and version
        respond(kAcknowledge, {0x94, 0x09, 0x19, 0xC0});
    } else {
        acknowledge();
    }
}

void get_id(const Bytes16&) {
    schedule_second_response(kGetID, kGetIdCycles);
    acknowledge();
}

void finish_get_id() {
    if (!has_disc()) {
        respond_fault(kStatusIdError, kNoDisc);
        return;
    }
    const auto& [a, b, c, d] = console_letters;
    respond(kComplete, {drive.status, 0x00, 0x20, 0x00, a, b, c, d});
}

void read_toc(const Bytes16&) {
    schedule_second_response(kReadTOC, kReadTocCycles);
    acknowledge();
}

void fault(const Bytes16&) {
    respond(kFault, {uint8_t(drive.status | kStatusError)});
}

struct Action {
    void (*run)(const Bytes16& params) = fault;
    void (*finish)() = nullptr;  // null: the command ends with its first response
};

constexpr std::array<Action, 256> kActions = [] {
    std::array<Action, 256> actions;
    actions[kGetstat] = {getstat};
    actions[kSetloc] = {setloc};
    actions[kPlay] = {play};
    actions[kReadN] = {read_n, finish_read};
    actions[kMotorOn] = {motor_on, finish_motor_on};
    actions[kStop] = {stop, finish_stop};
    actions[kPause] = {pause, finish_pause};
    actions[kInit] = {init, complete};
    actions[kMute] = {mute};
    actions[kDemute] = {demute};
    actions[kSetfilter] = {setfilter};
    actions[kSetmode] = {setmode};
    actions[kGetparam] = {getparam};
    actions[kGetlocL] = {getloc_l};
    actions[kGetlocP] = {getloc_p};
    actions[kGetTN] = {get_tn};
    actions[kGetTD] = {get_td};
    actions[kSeekL] = {seek_l, finish_seek};
    actions[kSeekP] = {seek_p, finish_seek};
    actions[kTest] = {test};
    actions[kGetID] = {get_id, finish_get_id};
    actions[kReadS] = {read_s, finish_read};
    actions[kReadTOC] = {read_toc, complete};
    return actions;
}();

// ---- The handshake ----

// For comparing the drives of two netplay sides.
void log_command(const char* step, uint8_t command, const Bytes16& params) {
    if (!psx_netplay_cd_bisect_active()) {
        return;
    }
    const auto hex = [](const Bytes16& bytes) {
        std::string text = bytes.count ? "" : "-";
        for (int i = 0; i < bytes.count; ++i) {
            text += fmt::format("{}{:02x}", i ? "," : "", bytes.bytes[size_t(i)]);
        }
        return text;
    };
    fmt::print(stderr,
               "tessarune: rb cd-cmd {} sim={} cyc={} csv={} cmd={:02x} n={} params={} stat={:02x} "
               "rn={} resp={} irq_f={:02x} mode={:02x} reading={} pend={}/{} pend_cmd={:02x} "
               "seek={:02}:{:02}:{:02} lba={} rMSF={:02}:{:02}:{:02} tracks={} td_lba={} "
               "resim={}\n",
               step, psx_netplay_sim_tick(), now(), interrupts_get_cycles_since_vblank(), command,
               params.count, hex(params), drive.status, drive.response.count, hex(drive.response),
               drive.irq_flag, drive.mode, drive.reading, drive.pending,
               cycles_until(drive.pending_deadline), drive.pending ? drive.pending_command : 0,
               drive.setloc_minute, drive.setloc_second, drive.setloc_frame, drive.setloc_lba,
               drive.read_time / 4500, drive.read_time / 75 % 60, drive.read_time % 75,
               command == kGetTN ? iso_cdda_track_count(disc) : 0,
               command == kGetTD ? int64_t(track_lba(params)) : -1, psx_netplay_is_resimulating());
    std::fflush(stderr);
}

void run_command(uint8_t command) {
    trace('C', 0, command);
    event_ring_record_aux(EVENT_ENQ, 17, command);
    if (drive.pending) {
        trace('X', 0, drive.pending_command);
        drive.pending = 0;
        drive.pending_deadline = 0;
    }
    const Bytes16 params = drive.params;
    drive.response = {};
    drive.response_pos = 0;
    kActions[command].run(params);
    drive.params.count = 0;
    present_interrupt();
    record_command('C', command, params);
    log_command("ISSUE", command, params);
}

void write_command(uint8_t command) {
    if (drive.irq_flag == kNoInterrupt) {
        run_command(command);
        return;
    }
    drive.queued = 1;
    drive.queued_command = command;
    drive.queued_params = drive.params;
    drive.params.count = 0;
    trace('Q', 0, command);
    record_command('Q', command, drive.queued_params);
    log_command("QUEUE", command, drive.queued_params);
}

void run_queued_command() {
    if (drive.queued && drive.irq_flag == kNoInterrupt) {
        drive.params = drive.queued_params;
        drive.queued = 0;
        run_command(drive.queued_command);
    }
}

void deliver_second_response() {
    if (!drive.pending || drive.irq_flag != kNoInterrupt || now() < drive.pending_deadline) {
        return;
    }
    drive.pending = 0;
    drive.pending_deadline = 0;
    drive.response = {};
    drive.response_pos = 0;
    if (kActions[drive.pending_command].finish) {
        kActions[drive.pending_command].finish();
        present_interrupt();
        log_command("DONE", drive.pending_command, {});
    }
}

void present_lid_error() {
    if (drive.lid_irq_pending && drive.irq_flag == kNoInterrupt) {
        drive.status = kStatusError | kStatusShellOpen;
        respond(kFault, {drive.status, 0x08});
        drive.lid_irq_pending = false;
        present_interrupt();
    }
}

void close_lid_if_due() {
    if (!drive.lid_open || drive.lid_irq_pending || now() < drive.lid_close_deadline) {
        return;
    }
    drive.lid_open = false;
    drive.lid_close_deadline = 0;
    drive.status = (drive.status & 0x1E) | kStatusShellOpen | (disc ? kStatusMotor : 0);
    trace('w', 0, disc != nullptr);
}

void write_acknowledge(uint8_t value) {
    const uint8_t old = drive.irq_flag & 0x1F;
    drive.irq_flag &= ~(value & 0x1F);
    if (old != 0 && (drive.irq_flag & 0x1F) == 0) {
        drive.irq_raised = 0;
        present_lid_error();
    }
    if (value & 0x40) {
        drive.params.count = 0;
    }
    if (drive.dataready_deferred && drive.dataready_deadline == 0) {
        drive.dataready_deadline = now() + kDeferredCycles;
    }
    deliver_second_response();
    run_queued_command();
    present_interrupt();
}

void write_request(uint8_t value) {
    drive.request = value;
    if (value & 0x80) {
        refill_fifo(true);
    } else {
        drive.fifo.length = drive.fifo.taken = 0;
    }
}

uint8_t read_status_port() {
    note_empty_read();
    return uint8_t(
        drive.index | (drive.params.count == 0 ? 0x08 : 0) | (drive.params.count < 16 ? 0x10 : 0) |
        (drive.response_pos < drive.response.count ? 0x20 : 0) |
        (drive.wants_data() && drive.fifo.waits() ? 0x40 : 0) | (drive.queued ? 0x80 : 0));
}

uint8_t read_port(uint32_t port) {
    switch (port) {
        case 0:
            return read_status_port();
        case 1:
            return drive.response_pos < drive.response.count
                       ? drive.response.bytes[size_t(drive.response_pos++)]
                       : 0;
        case 2:
            note_empty_read();
            return drive.wants_data() && drive.fifo.waits()
                       ? drive.fifo.bytes[size_t(drive.fifo.taken++)]
                       : 0;
        default:
            return drive.index % 2 == 0 ? drive.irq_enable : drive.irq_flag | 0xE0;
    }
}

void write_port(uint32_t port, uint8_t value) {
    if (port == 0) {
        drive.index = value & 3;
        return;
    }
    constexpr auto bank = [](uint32_t index, uint32_t port) { return index * 4 + port; };
    switch (bank(drive.index, port)) {
        case bank(0, 1):
            return write_command(value);
        case bank(0, 2):
            if (drive.params.count < 16) {
                drive.params.bytes[size_t(drive.params.count++)] = value;
            }
            return;
        case bank(0, 3):
            return write_request(value);
        case bank(1, 2):
            drive.irq_enable = value & 0x1F;
            return;
        case bank(1, 3):
            return write_acknowledge(value);
        case bank(2, 2):
            drive.staged.ll = value;
            return;
        case bank(2, 3):
            drive.staged.lr = value;
            return;
        case bank(3, 1):
            drive.staged.rr = value;
            return;
        case bank(3, 2):
            drive.staged.rl = value;
            return;
        case bank(3, 3):
            if (value & 0x20) {
                drive.applied = drive.staged;
            }
            return;
        default:
            return;
    }
}

bool is_port(uint32_t address) {
    return address >= 0x1F801800 && address <= 0x1F801803;
}

}  // namespace

uint64_t now() {
    return psx_cycle_count;
}

bool has_disc() {
    return disc && !drive.lid_open;
}

int32_t cycles_until(uint64_t deadline) {
    return deadline <= now() ? 0 : int32_t(std::min<uint64_t>(deadline - now(), INT32_MAX));
}

void respond(Interrupt type, std::initializer_list<uint8_t> bytes) {
    std::copy(bytes.begin(), bytes.end(), drive.response.bytes.begin());
    drive.response.count = int32_t(bytes.size());
    drive.response_pos = 0;
    drive.irq_flag = type;
    drive.irq_raised = 0;
    ++drive.irq_seq;
    drive.irq_deadline = now() + kResponseCycles;
    event_ring_record_aux(EVENT_DEQ, 19, type);
    trace('I', 0, type);
    if (!(type & drive.irq_enable)) {
        trace('f', 0, type);
    }
}

void present_interrupt() {
    if (!(drive.irq_flag & drive.irq_enable & 7) || drive.irq_raised ||
        now() < drive.irq_deadline) {
        return;
    }
    drive.irq_raised = 1;
    drive.irq_seq_raised = drive.irq_seq;
    psx_irq_raise(IRQ_CDROM, drive.irq_flag);
    event_ring_record(EVENT_ISTAT_RAISE, IRQ_CDROM);
    trace('F', 0, drive.irq_flag);
    if (drive.irq_flag == kDataReady) {
        time_interrupt_raised();
    }
}

void open_lid() {
    stop_everything();
    drive.sector_countdown = 0;
    drive.status = kStatusError | kStatusShellOpen;
    drive.lid_open = drive.shell_opened = drive.lid_irq_pending = true;
    drive.lid_close_deadline = now() + kLidCycles;
    present_lid_error();
    trace('O', 0, kLidCycles);
}

void change_disc(const char* path) {
    iso_close(disc);
    disc = iso_open(path);
    empty_buffers();
    drive.delivered_lba = drive.setloc_lba = -1;
    drive.last.length = 0;
    ++stream_generation;
    disarm_warm_routes();
}

}  // namespace cdrom

using namespace cdrom;

void cdrom_init(const char* disc_path) {
    drive = {};
    speed.divisor = 1;
    forget_warm_routes();
    spu_cd_audio_reset();
    cdrom_debug_clear_sector_history();
    if (disc_path) {
        iso_close(disc);
        disc = iso_open(disc_path);
        console_letters = letters_of(disc);
    }
    drive.status = disc ? kStatusMotor : kStatusShellOpen;
    trace('N', 0, disc != nullptr);
    cdrom_debug_clear_trace();
    cdrom_debug_clear_command_history();
}

uint8_t cdrom_read(uint32_t address) {
    if (!is_port(address)) {
        return 0;
    }
    const uint8_t value = read_port(address & 3);
    trace('R', address, value, 1);
    return value;
}

void cdrom_write(uint32_t address, uint8_t value) {
    if (is_port(address)) {
        trace('W', address, value, 1);
        write_port(address & 3, value);
    }
}

void cdrom_advance(uint32_t cycles) {
    present_lid_error();
    close_lid_if_due();
    present_interrupt();
    deliver_second_response();
    run_queued_command();
    deliver_deferred_sector();
    advance_stream(cycles);
    advance_cdda(cycles);
    deliver_data_end();
    present_interrupt();
    present_lid_error();
    close_lid_if_due();
}

void cdrom_tick(void) {
    cdrom_advance(PSX_CYCLES_PER_SECOND / 1000);
}

uint32_t cdrom_cycles_to_irq(uint32_t device_mask) {
    if (!(device_mask & 1 << IRQ_CDROM)) {
        return PSX_NO_EVENT;
    }
    uint32_t cycles = PSX_NO_EVENT;
    const auto sooner = [&](int32_t candidate) { cycles = std::min(cycles, uint32_t(candidate)); };
    // An interrupt that was raised waits for the guest, not for time.
    if (drive.irq_flag & drive.irq_enable & 7 && !drive.irq_raised) {
        sooner(cycles_until(drive.irq_deadline));
    }
    if (drive.pending && (drive.irq_flag == kNoInterrupt || now() < drive.pending_deadline)) {
        sooner(cycles_until(drive.pending_deadline));
    }
    if (drive.dataready_deadline != 0) {
        sooner(cycles_until(drive.dataready_deadline));
    }
    if (drive.reading && drive.sector_countdown > 0 && !(on_warm_route() && guest_is_behind())) {
        sooner(drive.sector_countdown);
    }
    return cycles;
}

bool cdrom_has_disc(void) {
    return has_disc();
}

uint32_t cdrom_mounted_sector_count(void) {
    return iso_sector_count(disc);
}

uint32_t cdrom_mounted_track_count(void) {
    return disc ? iso_track_count(disc) : 0;
}

uint64_t cdrom_get_stream_generation(void) {
    return stream_generation;
}

int32_t cdrom_get_setloc_lba(void) {
    return drive.setloc_lba;
}

int32_t cdrom_get_stream_start_lba(void) {
    return drive.setloc_lba;
}

int32_t cdrom_get_delivered_lba(void) {
    return drive.delivered_lba;
}
