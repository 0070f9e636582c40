// Replaces a file so that a crash, a kill or a full disk leaves either the old content or the new,
// never a mixture: writes beside the target, flushes to the disk, renames over it.
#pragma once

#include <cstddef>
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

// The same for content that is written piece by piece: `write` gets an open descriptor and returns
// false to give up.
bool replace_file_with(const std::filesystem::path& target,
                       const std::function<bool(int fd)>& write, std::string* error = nullptr);

// Writes all bytes to a descriptor, through short writes and interrupts.
bool write_all(int fd, const void* data, size_t size);
