#include "guest/exe_parser.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <string_view>

#include "core/memory/address_map.h"

namespace Tessarune {

namespace {

constexpr std::string_view MAGIC = "PS-X EXE";
constexpr std::string_view GUARD_TAG = "TSRNGRD1";
constexpr uint32_t GUARD_MAX_BYTES = 4096;
constexpr size_t MIN_IMAGE_BYTES = EXE_HEADER_BYTES + 4;  // one instruction
constexpr uint32_t PAGE = 4096;

const char* segment_name(uint32_t address) {
    switch (psx_segment(address)) {
        case PSX_KSEG0:
            return "KSEG0";
        case PSX_KSEG1:
            return "KSEG1";
        default:
            return "KUSEG";
    }
}

bool in_main_ram(uint32_t address) {
    uint32_t s = psx_segment(address);
    return (s == 0 || s == PSX_KSEG0 || s == PSX_KSEG1) && psx_physical(address) < EXE_MAX_RAM;
}

uint32_t round_up_to_page(uint32_t size) {
    return (size + PAGE - 1) & ~(PAGE - 1);
}

template <typename... Args>
bool fail(std::string& error, fmt::format_string<Args...> format, Args&&... args) {
    error = fmt::format(format, std::forward<Args>(args)...);
    return false;
}

}  // namespace

std::optional<PS1Executable> PS1ExeParser::parse_file(const std::string& path, std::string& error) {
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file) {
        fail(error, "Failed to open file: {}", path);
        return std::nullopt;
    }
    std::streamoff size = file.tellg();
    if (size < std::streamoff(MIN_IMAGE_BYTES)) {
        fail(error, "File too small: {} bytes (minimum {} bytes)", size, MIN_IMAGE_BYTES);
        return std::nullopt;
    }
    if (size > std::streamoff(EXE_HEADER_BYTES + EXE_MAX_RAM)) {
        fail(error, "Suspicious file size: {} bytes (> 8 MiB main-RAM window)", size);
        return std::nullopt;
    }
    std::vector<uint8_t> bytes(static_cast<size_t>(size));
    file.seekg(0);
    if (!file.read(reinterpret_cast<char*>(bytes.data()), size)) {
        fail(error, "Failed to read file");
        return std::nullopt;
    }
    return parse_buffer(bytes, error);
}

std::optional<PS1Executable> PS1ExeParser::parse_buffer(std::span<const uint8_t> bytes,
                                                        std::string& error) {
    if (bytes.size() < MIN_IMAGE_BYTES) {
        fail(error, "Buffer too small: {} bytes (minimum {} bytes)", bytes.size(), MIN_IMAGE_BYTES);
        return std::nullopt;
    }
    PS1Executable executable;
    std::memcpy(&executable.header, bytes.data(), EXE_HEADER_BYTES);
    if (!validate_header(executable.header, error)) {
        return std::nullopt;
    }
    uint32_t text_size = executable.header.text_size;
    if (bytes.size() != EXE_HEADER_BYTES + text_size) {
        fail(error, "File size mismatch: header specifies {} bytes total (2048 + {}), got {}",
             EXE_HEADER_BYTES + text_size, text_size, bytes.size());
        return std::nullopt;
    }
    executable.code.assign(bytes.begin() + EXE_HEADER_BYTES, bytes.end());
    executable.analysis_guard_bytes = decode_analysis_guard_bytes(executable.header, text_size);
    if (!executable.validate(error)) {
        return std::nullopt;
    }
    return executable;
}

bool PS1ExeParser::validate_header(const PS1ExeHeader& header, std::string& error) {
    std::string_view magic(header.magic, sizeof header.magic);
    if (magic != MAGIC) {
        return fail(error, "Invalid magic identifier. Expected 'PS-X EXE', got '{}'", magic);
    }
    uint32_t load = header.load_address;
    uint32_t size = header.text_size;
    uint32_t entry = header.entry_pc;
    if (!in_main_ram(load)) {
        return fail(error,
                    "Invalid load address 0x{:08X}. Must be in main RAM: KUSEG "
                    "0x00000000-0x007FFFFF, KSEG0 0x80000000-0x807FFFFF or KSEG1 "
                    "0xA0000000-0xA07FFFFF",
                    load);
    }
    if (size == 0) {
        return fail(error, "Invalid file size: 0 bytes");
    }
    if (size > EXE_MAX_RAM) {
        return fail(error, "Suspicious file size: {} bytes (> 8 MiB main-RAM window)", size);
    }
    if (size + (load & (EXE_MAX_RAM - 1)) > EXE_MAX_RAM) {
        return fail(error, "Load region overflows RAM: 0x{:08X}-0x{:08X} (beyond 0x{:08X})", load,
                    load + size, psx_segment(load) + EXE_MAX_RAM);
    }
    if (!in_main_ram(entry)) {
        return fail(error,
                    "Invalid entry point 0x{:08X}. Must be in main RAM (KUSEG, KSEG0 or KSEG1)",
                    entry);
    }
    if (psx_segment(entry) != psx_segment(load)) {
        return fail(error,
                    "Entry point 0x{:08X} ({}) and load address 0x{:08X} ({}) are in different "
                    "segments; an image has one link segment",
                    entry, segment_name(entry), load, segment_name(load));
    }
    if (entry < load || entry >= load + size) {
        error = fmt::format(
            "Warning: Entry point 0x{:08X} is outside loaded range [0x{:08X}, 0x{:08X}). This may "
            "indicate overlay-based loading.",
            entry, load, load + size);
    }
    return true;
}

bool PS1Executable::validate(std::string& error) const {
    if (!PS1ExeParser::validate_header(header, error)) {
        return false;
    }
    if (code.size() != header.text_size) {
        return fail(error, "Code data size mismatch: header specifies {} bytes, got {}",
                    header.text_size, code.size());
    }
    uint32_t code_begin = psx_physical(header.load_address);
    uint32_t bss_begin = psx_physical(header.bss_address);
    if (header.bss_size == 0 || bss_begin >= code_begin + header.text_size) {
        return true;
    }
    const char* fault = nullptr;
    if (bss_begin < code_begin) {
        fault = "begins before code";
    } else if (std::any_of(code.begin() + (bss_begin - code_begin), code.end(),
                           [](uint8_t byte) { return byte != 0; })) {
        fault = "overlaps non-zero code/data";
    }
    if (!fault) {
        return true;
    }
    return fail(error, "BSS section [0x{:08X}, 0x{:08X}) {} [0x{:08X}, 0x{:08X})",
                header.bss_address, header.bss_address + header.bss_size, fault,
                header.load_address, header.load_address + header.text_size);
}

uint32_t decode_analysis_guard_bytes(const PS1ExeHeader& header, uint32_t text_size) {
    if (std::string_view(header.analysis_guard_tag, sizeof header.analysis_guard_tag) !=
        GUARD_TAG) {
        return 0;
    }
    uint32_t guard = header.analysis_guard_bytes;
    bool valid = guard >= 1 && guard <= GUARD_MAX_BYTES && guard % 4 == 0 && text_size >= guard + 4;
    return valid ? guard : 0;
}

bool apply_static_analysis_bound(PS1Executable& executable, uint32_t text_size,
                                 std::string& error) {
    PS1ExeHeader& header = executable.header;
    if (text_size == 0) {
        return fail(error, "game.text_size must be nonzero");
    }
    if (text_size % 4 != 0) {
        return fail(error, "game.text_size 0x{:X} is not instruction-aligned", text_size);
    }
    if (uint64_t(psx_physical(header.load_address)) + text_size > EXE_MAX_RAM) {
        return fail(error, "game.text_size 0x{:X} extends past PS1 RAM", text_size);
    }
    uint32_t analysed = std::min(text_size, header.text_size);
    if (header.entry_pc - header.load_address >= analysed) {
        return fail(error, "game.text_size 0x{:X} excludes entry_pc 0x{:08X}", text_size,
                    header.entry_pc);
    }
    if (text_size > header.text_size) {
        if (text_size == round_up_to_page(header.text_size)) {
            return true;
        }
        return fail(error,
                    "game.text_size 0x{:X} exceeds PS-X EXE size 0x{:X} and is not its canonical "
                    "page-rounded reservation",
                    text_size, header.text_size);
    }
    if (text_size == header.text_size) {
        return true;
    }
    if (text_size % PAGE != 0) {
        return fail(error, "truncated game.text_size 0x{:X} must be 4 KiB page-aligned", text_size);
    }
    if (executable.code.size() != header.text_size) {
        return fail(error, "cannot apply analysis bound: EXE payload is {} bytes, header is {}",
                    executable.code.size(), header.text_size);
    }
    header.text_size = text_size;
    executable.code.resize(text_size);
    executable.analysis_guard_bytes = 0;
    return true;
}

}  // namespace Tessarune
