#include <algorithm>

#include "cdrom/cdrom_speed.h"
#include "cdrom/drive.h"
#include "gpu/dma.h"

// Mods that hold a file in memory finish the guest's read at once. The drive then has to look as if
// every sector had come from the disc, so this only happens while it does nothing but read plain
// data, and only with data that equals the disc's.

namespace cdrom {
namespace {

constexpr uint8_t PLAIN_READ = MODE_DOUBLE_SPEED;
constexpr int32_t HEADER_BYTES = 12;  // of a whole sector, before the user data

using RawSector = std::array<uint8_t, RAW_SECTOR>;

bool reads_plain_data(uint32_t lba) {
    return has_disc() && drive.reading && drive.read_command == READ_N &&
           (drive.mode & ~MODE_WHOLE_SECTOR) == PLAIN_READ && !drive.xa_active &&
           !drive.data_end_pending && !drive.cdda_playing && !drive.cdda_end_pending &&
           !drive.setloc_pending && uint32_t(drive.read_lba()) == lba;
}

bool is_idle() {
    return drive.irq_flag == NO_INTERRUPT && !drive.pending && !drive.queued &&
           !drive.dataready_deferred && drive.dataready_deadline == 0 && drive.params.count == 0 &&
           drive.response_pos >= drive.response.count && !dma_cdrom_transfer_active();
}

// Reads a sector and checks that it is one of plain data with this content.
bool read_equal_sector(uint32_t lba, const uint8_t* data, RawSector& raw) {
    constexpr uint8_t OTHER_KINDS =
        SUBMODE_VIDEO | SUBMODE_AUDIO | SUBMODE_FORM2 | SUBMODE_REAL_TIME;
    return iso_read_raw_sector(disc, lba, raw.data(), RAW_SECTOR) && raw[15] == 2 &&
           std::equal(&raw[16], &raw[20], &raw[20]) && raw[18] & SUBMODE_DATA &&
           !(raw[18] & OTHER_KINDS) && std::equal(data, data + USER_DATA, &raw[24]);
}

// The guest took the user data of the sector before but left its error correction bytes.
bool only_tail_is_left(uint32_t lba) {
    return drive.fifo.length == WHOLE_SECTOR && drive.fifo.taken == HEADER_BYTES + USER_DATA &&
           drive.mode == (PLAIN_READ | MODE_WHOLE_SECTOR) &&
           drive.header.drive_mode == drive.mode && drive.header.present &&
           int32_t(lba) == drive.delivered_lba + 1;
}

}  // namespace
}  // namespace cdrom

using namespace cdrom;

bool cdrom_resident_complete_read(uint32_t lba, uint32_t count, const uint8_t* last_sector,
                                  bool (*copy)(void* user), void* user) {
    const uint64_t end = uint64_t(lba) + count;
    RawSector raw;
    if (count == 0 || !last_sector || !copy || end > iso_sector_count(disc) || end >= 0x7FFFFF00 ||
        !reads_plain_data(lba) || int32_t(lba) != drive.setloc_lba || !is_idle() ||
        drive.fifo.waits() || !read_equal_sector(uint32_t(end - 1), last_sector, raw) ||
        !copy(user)) {
        return false;
    }
    stop_read_stream();
    empty_buffers();
    const bool whole = drive.has_mode(MODE_WHOLE_SECTOR);
    drive.ring_read_slot = drive.ring_write_slot = count % uint32_t(drive.ring.size());
    Sector& slot = drive.ring[drive.ring_write_slot];
    slot.length = slot.taken = whole ? WHOLE_SECTOR : USER_DATA;
    std::copy_n(&raw[whole ? 12 : 24], slot.length, slot.bytes.begin());
    drive.fifo = drive.last = slot;
    drive.fifo.taken = whole ? HEADER_BYTES + USER_DATA : USER_DATA;
    drive.request |= 0x80;
    drive.delivered_lba = int32_t(end - 1);
    drive.last_frame = current_frame();
    drive.header = {drive.mode, 1, 2, raw[16], raw[17], raw[18], raw[19]};
    drive.read_time = int32_t(end) + LEAD_IN_FRAMES;
    record_sector(drive.delivered_lba, drive.last, true, false);
    trace('H', lba, count);
    return true;
}

bool cdrom_resident_feed_sector(uint32_t lba, const uint8_t* data) {
    RawSector raw;
    if (!data || lba >= iso_sector_count(disc) || !reads_plain_data(lba) || !is_idle() ||
        (drive.fifo.waits() && !only_tail_is_left(lba)) || !read_equal_sector(lba, data, raw)) {
        return false;
    }
    const auto time = disc_time(int64_t(lba) + LEAD_IN_FRAMES);
    if (!std::equal(time.begin(), time.end(), &raw[12])) {
        return false;
    }
    time_sector_due();
    trace('H', lba);
    drive.fifo = {};
    deliver_sector(raw.data());
    drive.sector_countdown = 0;
    schedule_next_sector();
    return true;
}
