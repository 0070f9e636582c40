// Everything that reads files, each with small valid ones: what damaged_files.cpp damages.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

struct SampleFile {
    std::string name;  // may lie in a folder
    std::vector<uint8_t> content;
};
using Sample = std::vector<SampleFile>;  // the files of one folder

struct Reader {
    const char* name;
    std::vector<Sample> (*samples)();
    // Reads the folder as the program would. The first file of the sample is the one that a player
    // would choose.
    void (*read)(const std::filesystem::path& folder, const std::string& first);
};

const std::vector<Reader>& all_readers();
