// Disc images as a CD seen sector by sector: a CUE sheet with its track files, a CHD, or a single
// file of raw (2352-byte) or cooked (2048-byte) sectors. The drive owns the mounted disc; disc
// checks, fingerprints and mods open readers of their own. One thread at a time for each reader.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace PS1 {

constexpr uint32_t SECTOR_BYTES = 2048;      // user data
constexpr uint32_t RAW_SECTOR_BYTES = 2352;  // sync, header, data and error correction
constexpr uint32_t VOLUME_DESCRIPTOR_LBA = 16;

// A file of the disc's ISO 9660 volume: in the root directory, or one level of folders below it.
// Names are compared without regard to case.
struct ISOFileEntry {
    std::string name;  // without its version suffix
    uint32_t lba = 0;  // of the first sector
    uint32_t size = 0;
    bool is_directory = false;
};

// LBA 0 is the image's first sector, at disc time 00:02:00.
class ISOReader {
  public:
    ISOReader();
    ~ISOReader();
    ISOReader(const ISOReader&) = delete;
    ISOReader& operator=(const ISOReader&) = delete;

    // Replaces the open image. False: the reader is closed, and `OpenError` tells why.
    bool Open(const std::filesystem::path& path);
    void Close();
    bool IsOpen() const;
    const std::string& OpenError() const;

    // False when the sector does not exist or cannot be read; raw sectors also when the image
    // stores only user data. `out` holds SECTOR_BYTES or RAW_SECTOR_BYTES.
    bool ReadSector(uint32_t lba, uint8_t* out);
    bool ReadRawSector(uint32_t lba, uint8_t* out);

    // The 12 bytes of subchannel Q that a disc carries at this place.
    bool ReadSubChannelQ(uint32_t lba, uint8_t* out, bool* crc_valid) const;

    uint32_t GetSectorCount() const;

    // Tracks are counted from 1; a track that does not exist starts at 0 and is data. The pregap
    // equals the start where there is none.
    uint32_t TrackCount() const;
    uint32_t TrackStartLBA(uint32_t track) const;
    uint32_t TrackPregapLBA(uint32_t track) const;
    bool TrackIsAudio(uint32_t track) const;

    const std::string& GetVolumeID() const;
    const std::string& GetBinPath() const;  // the first file that holds sectors

    // The volume's root; its LBA is 0 when there is no ISO 9660 volume.
    const ISOFileEntry& GetRootDirectory() const;

    // Files. Paths are a name or FOLDER/NAME without version suffix, with either slash.
    std::vector<ISOFileEntry> ListFiles(const std::string& folder = {});
    bool FindFile(const std::string& path, ISOFileEntry* entry);
    uint32_t GetFileSize(const std::string& path);                             // 0 when not found
    uint32_t ReadFile(const std::string& path, void* buffer, uint32_t limit);  // bytes read

    // Whether the image (or the first file of a sheet) stores raw sectors. False: not decidable.
    static bool FirstFileIsRaw(const std::filesystem::path& path, bool* raw);

  private:
    struct State;
    std::unique_ptr<State> state_;
    std::string error_;
};

}  // namespace PS1
