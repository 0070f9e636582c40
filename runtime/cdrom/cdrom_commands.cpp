#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>

#include "cdrom/disc_identity.h"
#include "cdrom/drive.h"
#include "cdrom/sector_codes.h"

namespace cdrom {

namespace {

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

// Each command has its second response behind it.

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
    const bool goes_on = !drive.setloc_pending && drive.cdda_lba > 0;  // after a pause
    const uint32_t target = uint32_t(std::max(goes_on ? drive.cdda_lba : drive.setloc_lba, 0));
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
    if (!named) {
        drive.setloc_pending = 0;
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

// Sound that plays from the disc keeps the motor at the console's pace.
int32_t motor_cycles() {
    return drive.xa_active ? kMotorCycles : scaled_cycles(kMotorCycles);
}

void motor_on(const Bytes16&) {
    if (drive.status & kStatusMotor) {
        respond_fault(kStatusError, kMotorWasOn);
        return;
    }
    const int32_t delay = motor_cycles();
    counters.motor.add(delay);
    schedule_second_response(kMotorOn, delay);
    acknowledge();
}

void finish_motor_on() {
    drive.status |= kStatusMotor;
    complete();
}

void stop(const Bytes16&) {
    const int32_t delay = motor_cycles();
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
    const int32_t paused_at = drive.cdda_lba;
    stop_everything();
    drive.cdda_lba = paused_at;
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

// The last sector's place, unless the head has moved away since: a game that has just begun to read
// elsewhere would take the old place for the end of its new stream.
void getloc_l(const Bytes16&) {
    const bool is_behind_last =
        drive.delivered_lba >= 0 && drive.delivered_lba + 1 == drive.read_lba();
    const int32_t lba = is_behind_last ? drive.delivered_lba : drive.read_lba();
    const SectorHeader& header = drive.header;
    const auto [minute, second, frame] = disc_time(lba + kLeadInFrames);
    respond(kAcknowledge,
            {minute, second, frame, header.sector_mode ? header.sector_mode : uint8_t(2),
             header.file, header.channel, header.submode, header.coding});
}

// Where the head is: in a track that plays or was paused, else among the data.
void getloc_p(const Bytes16&) {
    const bool in_audio = drive.cdda_lba > 0;
    const int32_t lba = in_audio ? drive.cdda_lba : drive.read_lba();
    const uint32_t track = in_audio ? cdda_track_at(uint32_t(lba)) : 1;
    const int32_t start = in_audio ? int32_t(iso_cdda_track_start_lba(disc, track)) : 0;
    const auto relative = disc_time(lba - start);
    const auto absolute = disc_time(lba + kLeadInFrames);
    respond(kAcknowledge, {to_bcd(track), 0x01, relative[0], relative[1], relative[2], absolute[0],
                           absolute[1], absolute[2]});
}

void get_tn(const Bytes16&) {
    respond(kAcknowledge, {drive.status, 0x01, to_bcd(std::max(iso_cdda_track_count(disc), 1u))});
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
    const int32_t delay = scaled_cycles(drive.setloc_far ? kLongSeekCycles : kShortSeekCycles);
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
    constexpr uint8_t kVersion = 0x20, kLicenceSignals = 0x05;
    const uint8_t question = params.count > 0 ? params.bytes[0] : 0;
    if (question == kVersion) {  // the controller's date and version
        respond(kAcknowledge, {0x94, 0x09, 0x19, 0xC0});
    } else if (question == kLicenceSignals) {
        // Only the lead-in has them. Games take any other number for a tampered console.
        respond(kAcknowledge, {0, 0});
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

}  // namespace

void learn_console_region() {
    console_letters = letters_of(disc);
}

void stop_everything() {
    stop_read_stream();
    stop_cdda();
    reset_xa();
}

uint32_t track_lba(const Bytes16& params) {
    const uint8_t track = params.count > 0 ? params.bytes[0] : 0;
    return track == 0 || track == 0xAA ? iso_cdda_sector_count(disc)
                                       : iso_cdda_track_start_lba(disc, from_bcd(track));
}

void start_command(uint8_t command, const Bytes16& params) {
    kActions[command].run(params);
}

bool finish_command(uint8_t command) {
    if (!kActions[command].finish) {
        return false;
    }
    kActions[command].finish();
    return true;
}

}  // namespace cdrom
