#include "cdrom/iso_files.h"

#include <algorithm>
#include <cstring>

#include "cdrom/disc_image.h"
#include "support/ascii.h"
#include "support/bytes.h"

namespace PS1 {
namespace {

// A directory record: its length, place and size, flags, and the name. Numbers stand in both byte
// orders, the little-endian one first.
constexpr size_t RECORD_LBA = 2;
constexpr size_t RECORD_SIZE = 10;
constexpr size_t RECORD_FLAGS = 25;
constexpr size_t RECORD_NAME_LENGTH = 32;
constexpr size_t RECORD_NAME = 33;
constexpr uint8_t DIRECTORY_FLAG = 0x02;

// A directory claims its own size; a real one has a few sectors.
constexpr uint32_t LARGEST_DIRECTORY = 1 << 22;

// Appends the entries of one directory sector. False at its end mark: a record of length 0 at the
// very start. Elsewhere such a record only fills up the sector.
bool list_sector(const uint8_t* sector, size_t size, std::vector<ISOFileEntry>& entries) {
    for (size_t at = 0; at < size;) {
        const uint8_t* record = sector + at;
        const size_t length = record[0];
        if (length == 0) {
            return at != 0;
        }
        if (length > SECTOR_BYTES - at) {
            return false;
        }
        at += length;
        if (length <= RECORD_NAME) {
            continue;
        }
        const size_t name_length =
            std::min<size_t>(record[RECORD_NAME_LENGTH], length - RECORD_NAME);
        std::string name(record + RECORD_NAME, record + RECORD_NAME + name_length);
        const bool is_dot = name_length == 1 && uint8_t(name[0]) <= 1;  // "." or ".."
        if (name.empty() || is_dot) {
            continue;
        }
        name.resize(std::min(name.find(';'), name.size()));
        entries.push_back({std::move(name), load_le<uint32_t>(record + RECORD_LBA),
                           load_le<uint32_t>(record + RECORD_SIZE),
                           (record[RECORD_FLAGS] & DIRECTORY_FLAG) != 0});
    }
    return true;
}

std::vector<ISOFileEntry> list_directory(ISOReader& disc, const ISOFileEntry& directory) {
    std::vector<ISOFileEntry> entries;
    uint8_t sector[SECTOR_BYTES];
    uint32_t lba = directory.lba;
    if (lba == 0 || directory.size > LARGEST_DIRECTORY) {
        return entries;
    }
    for (uint32_t left = directory.size; left > 0;) {
        const uint32_t size = std::min(left, SECTOR_BYTES);
        if (!disc.ReadSector(lba++, sector)) {
            return {};
        }
        if (!list_sector(sector, size, entries)) {
            break;
        }
        left -= size;
    }
    return entries;
}

const ISOFileEntry* find_entry(const std::vector<ISOFileEntry>& entries, std::string_view name,
                               bool only_directories) {
    const auto entry = std::find_if(entries.begin(), entries.end(), [&](const ISOFileEntry& entry) {
        return equal_ignoring_case(entry.name, name) && (entry.is_directory || !only_directories);
    });
    return entry == entries.end() ? nullptr : &*entry;
}

}  // namespace

std::vector<ISOFileEntry> ISOReader::ListFiles(const std::string& folder) {
    std::vector<ISOFileEntry> root = list_directory(*this, GetRootDirectory());
    if (folder.empty()) {
        return root;
    }
    const ISOFileEntry* directory = find_entry(root, folder, true);
    if (!directory) {
        return {};
    }
    ISOFileEntry opened = *directory;
    opened.size = std::max(opened.size, SECTOR_BYTES);
    return list_directory(*this, opened);
}

bool ISOReader::FindFile(const std::string& path, ISOFileEntry* entry) {
    size_t slash = path.find('/');
    if (slash == std::string::npos) {
        slash = path.find('\\');
    }
    const bool in_root = slash == std::string::npos;
    const std::vector<ISOFileEntry> entries = ListFiles(in_root ? "" : path.substr(0, slash));
    const ISOFileEntry* found = find_entry(entries, in_root ? path : path.substr(slash + 1), false);
    if (found && entry) {
        *entry = *found;
    }
    return found != nullptr;
}

uint32_t ISOReader::GetFileSize(const std::string& path) {
    ISOFileEntry file;
    return FindFile(path, &file) ? file.size : 0;
}

uint32_t ISOReader::ReadFile(const std::string& path, void* buffer, uint32_t limit) {
    ISOFileEntry file;
    if (!buffer || !FindFile(path, &file)) {
        return 0;
    }
    const uint32_t size = std::min(file.size, limit);
    uint8_t sector[SECTOR_BYTES];
    uint32_t done = 0;
    while (done < size && ReadSector(file.lba + done / SECTOR_BYTES, sector)) {
        const uint32_t part = std::min(size - done, SECTOR_BYTES);
        std::memcpy(static_cast<uint8_t*>(buffer) + done, sector, part);
        done += part;
    }
    return done;
}

}  // namespace PS1
