// Large files that mods are made of, read and fingerprinted once: every click in the launcher
// resolves the selection again, and would otherwise read them all again. What is remembered holds
// as long as the files keep their size and times. Any thread.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "mods/shared_bytes.h"

namespace TessaruneV4 {

struct Payload {
    SharedBytes bytes;
    std::string sha256;
};

// A whole file of at most 256 MiB. False with the reason.
bool load_payload(const std::filesystem::path& file, Payload& payload, std::string* error);

// Bytes that are made out of a file. `make` adds the other files that it reads to `files`; its
// payload comes with the digest when only the bytes were forgotten. `key` tells what is made.
using PayloadMaker = std::function<bool(Payload& payload, std::vector<std::filesystem::path>& files,
                                        std::string* error)>;
bool cached_payload(const std::string& key, const std::filesystem::path& file,
                    const PayloadMaker& make, Payload& payload, std::string* error);

// SHA-256 of a part of bytes whose own SHA-256 is known, as text.
std::string part_sha256(const std::string& whole_sha256, const SharedBytes& part, uint64_t offset);

// The game starts: only what its plan holds stays in memory.
void release_unused_payloads();

}  // namespace TessaruneV4
