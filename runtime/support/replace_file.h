// Replaces a file so that a crash, a kill or a full disk leaves either the old content or the new,
// never a mixture: writes beside the target, flushes to the disk, renames over it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

// False when any step failed; the target is then untouched, nothing stands beside it, and `error`
// (may be null) tells the reason in one sentence.
bool replace_file(const std::filesystem::path& target, const void* data, size_t size,
                  std::string* error = nullptr);
bool replace_file(const std::filesystem::path& target, std::string_view text,
                  std::string* error = nullptr);

// Only where there is none yet; true also when there is one.
bool create_file(const std::filesystem::path& path, std::string_view text);

// The same for content that is written piece by piece: `write` gets an open descriptor and returns
// false to give up.
bool replace_file_with(const std::filesystem::path& target,
                       const std::function<bool(int fd)>& write, std::string* error = nullptr);

// Stands from reading a file until its replacement is in place, so that two programs which change
// it at the same time lose nothing. Other programs wait with everything that they replace in that
// folder, but for a second at most; then, and where there are no locks, they go on without. The
// lock ends with its program.
class FileChange {
  public:
    explicit FileChange(const std::filesystem::path& file);
    ~FileChange();
    FileChange(const FileChange&) = delete;
    FileChange& operator=(const FileChange&) = delete;

  private:
    const FileChange* const outer_;     // of the same thread
    int fd_;                            // of the folder; it holds the lock
    uint64_t device_ = 0, folder_ = 0;  // which folder it is
};

// Writes all bytes to a descriptor, through short writes and interrupts.
bool write_all(int fd, const void* data, size_t size);
