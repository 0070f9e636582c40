// A regular file read at any place: no position to keep, no buffer to go stale. Sizes and offsets
// are checked, so callers may pass what a file claims about itself. Any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <system_error>
#include <utility>
#include <vector>

// Whether a regular file stands there, or a folder; false also where nobody may look.
bool is_file(const std::filesystem::path& path);
bool is_folder(const std::filesystem::path& path);

// What lies in a folder, in the order of the names; whatever cannot be read is missing, and `error`
// (may be null) tells why.
std::vector<std::filesystem::path> folder_entries(const std::filesystem::path& folder,
                                                  std::error_code* error = nullptr);

// All of a file; nothing when it has more than `most` bytes or cannot be read.
std::vector<uint8_t> file_content(const std::filesystem::path& path, uint64_t most);

// All `size` bytes at the offset, or false.
bool read_at(int fd, uint64_t offset, void* buffer, size_t size);

class FileReader {
  public:
    FileReader() = default;
    explicit FileReader(const std::filesystem::path& path);  // closed when it cannot be opened
    FileReader(FileReader&& other) noexcept
        : fd_(std::exchange(other.fd_, -1)), size_(std::exchange(other.size_, 0)) {}
    FileReader& operator=(FileReader&& other) noexcept {
        std::swap(fd_, other.fd_);
        std::swap(size_, other.size_);
        return *this;
    }
    ~FileReader();

    bool is_open() const { return fd_ >= 0; }
    uint64_t size() const { return size_; }  // when it was opened

    // All `size` bytes or false.
    bool read_at(uint64_t offset, void* buffer, size_t size) const;

  private:
    int fd_ = -1;
    uint64_t size_ = 0;
};
