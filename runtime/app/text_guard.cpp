#include "app/text_guard.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "cdrom/disc_identity.h"
#include "core/code/code_coherence.h"
#include "core/memory/address_map.h"
#include "guest/dispatch_state.h"
#include "guest/exe_parser.h"
#include "support/bytes.h"
#include "support/checksums.h"
#include "support/file_reader.h"

namespace {

using Bytes = std::vector<uint8_t>;

// A whole executable file: its text is everything behind the header.
bool has_text(const Bytes& file) {
    return file.size() > Tessarune::EXE_HEADER_BYTES;
}

Bytes read_local(const std::filesystem::path& path) {
    const FileReader file(path);
    Bytes content(file.size() <= Tessarune::EXE_MAX_RAM ? size_t(file.size()) : 0);
    return file.read_at(0, content.data(), content.size()) ? content : Bytes();
}

Bytes read_from_disc(PS1::ISOReader& disc, const std::string& name) {
    Bytes content(name.empty() ? 0 : std::min(disc.GetFileSize(name), Tessarune::EXE_MAX_RAM));
    content.resize(disc.ReadFile(name, content.data(), uint32_t(content.size())));
    return content;
}

std::string file_name(const std::string& path) {
    return path.substr(path.find_last_of("/\\") + 1);
}

// Whether the disc starts another program than `executable`. Their headers tell.
bool starts_other_program(const std::filesystem::path& disc_path, const Bytes& executable) {
    PS1::ISOReader disc;
    if (disc_path.empty() || !disc.Open(disc_path)) {
        return false;
    }
    Bytes header(Tessarune::EXE_HEADER_BYTES);
    return disc.ReadFile(TessaruneV4::disc_boot_file(disc), header.data(),
                         uint32_t(header.size())) == header.size() &&
           !std::equal(header.begin(), header.end(), executable.begin());
}

// Code that no configuration told of: all RAM behind the kernel may hold some.
void expect_code_everywhere() {
    g_overlay_region_floor = 0x10000;
}

}  // namespace

uint32_t arm_text_image_guard(const std::filesystem::path& executable, uint32_t load_address,
                              const std::filesystem::path& disc_path) {
    static Bytes image;  // the memory bus refers to it as long as the process lives
    std::string source = "local EXE";
    image = read_local(executable);
    PS1::ISOReader disc;
    if (!has_text(image) && !disc_path.empty() && disc.Open(disc_path)) {
        std::string name = file_name(executable.string());
        image = read_from_disc(disc, name);
        if (!has_text(image)) {
            name = TessaruneV4::disc_boot_file(disc);
            image = read_from_disc(disc, name);
        }
        source = "disc " + name;
    }
    if (!has_text(image)) {
        std::puts(
            "tessarune: WARNING: text image guard NOT armed (no local EXE, no disc boot EXE) — "
            "native text dispatch will be conservative");
        return 0;
    }
    if (load_address == 0) {  // no configuration tells where the game's code ends
        load_address = load_le<uint32_t>(image.data() + 0x18);
        expect_code_everywhere();
    }
    if (starts_other_program(disc_path, image)) {
        expect_code_everywhere();
    }
    image.erase(image.begin(), image.begin() + Tessarune::EXE_HEADER_BYTES);
    const uint32_t crc32 = crc32_compute(image.data(), image.size());
    if (g_psx_game_text_crc32 && crc32 != g_psx_game_text_crc32) {
        std::puts(
            "tessarune: WARNING: this program was made from the code of another game, so this one "
            "is interpreted, which is slow; ./play --disc FILE makes the right program");
        expect_code_everywhere();
        return crc32;
    }
    dirty_ram_register_text_image(psx_physical(load_address), image.data(), uint32_t(image.size()));
    std::printf("tessarune: text image guard armed (0x%08X..0x%08X, %s)\n", load_address,
                load_address + uint32_t(image.size()), source.c_str());
    return crc32;
}
