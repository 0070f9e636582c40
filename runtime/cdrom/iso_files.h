// Files on a disc's ISO 9660 volume, as `PS1::ISOReader` lists and reads them: the root directory
// and one level of folders below it, names compared without regard to case.
#pragma once

#include <cstdint>
#include <string>

namespace PS1 {

struct ISOFileEntry {
    std::string name;  // without its version suffix
    uint32_t lba = 0;  // of the first sector
    uint32_t size = 0;
    bool is_directory = false;
};

}  // namespace PS1
