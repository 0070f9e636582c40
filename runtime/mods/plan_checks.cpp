#include "mods/plan_checks.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <optional>

#include "cdrom/disc_identity.h"
#include "cdrom/disc_image.h"
#include "core/memory/address_map.h"
#include "debug/launch_timing.h"
#include "guest/exe_parser.h"
#include "mods/runtime_mods.h"
#include "mods/texture_install.h"
#include "support/ascii.h"
#include "support/bytes.h"
#include "support/checksums.h"
#include "support/file_reader.h"

namespace fs = std::filesystem;

namespace TessaruneV4 {

namespace {

using Write = ModResolution::Write;

constexpr uint32_t RAW_BYTES = PS1::RAW_SECTOR_BYTES, USER_BYTES = PS1::SECTOR_BYTES;
constexpr uint32_t USER_DATA_IN_RAW = 24;
constexpr const char* OTHER_EDITION = "is made for another edition of this game";

// Hashes what an overlay is about to cover; false with the reason.
class StockRange {
  public:
    StockRange(const ModResolution::Overlay& overlay)
        : raw_(overlay.target == ModPatchTarget::DISC_RAW),
          sector_bytes_(raw_ ? RAW_BYTES : USER_BYTES),
          begin_(overlay.offset),
          end_(overlay.offset + overlay.data.size()) {
        psx_sha256_init(&sha_);
    }

    std::string digest() {
        uint8_t bytes[PSX_SHA256_BYTES];
        psx_sha256_final(&sha_, bytes);
        return psx_sha256_text(bytes);
    }

    // As the drive reads it, whichever files hold the disc.
    bool hash(std::string& reason) {
        const fs::path& path = runtime_mods().base_disc_path;
        const bool chd = equal_ignoring_case(path.extension().string(), ".chd");
        const std::string kind = chd ? "CHD" : "image";
        PS1::ISOReader disc;
        if (!disc.Open(path)) {
            reason = "cannot open stock " + kind + " range: " + path.string();
            return false;
        }
        return for_pieces([&](uint64_t position, uint32_t length) {
            const uint64_t lba = position / sector_bytes_;
            if (lba >= disc.GetSectorCount()) {
                reason = "overlay expected range exceeds stock " + kind;
                return false;
            }
            uint8_t sector[RAW_BYTES];
            if (!(raw_ ? disc.ReadRawSector(uint32_t(lba), sector)
                       : disc.ReadSector(uint32_t(lba), sector))) {
                reason = chd ? "cannot decode stock CHD overlay range"
                             : "cannot read stock image overlay range";
                return false;
            }
            psx_sha256_update(&sha_, sector + position % sector_bytes_, length);
            return true;
        });
    }

  private:
    // The range in pieces that lie in one sector each.
    template <typename Piece>
    bool for_pieces(Piece piece) {
        for (uint64_t position = begin_; position < end_;) {
            const uint64_t next =
                std::min(end_, (position / sector_bytes_ + 1) * uint64_t(sector_bytes_));
            if (!piece(position, uint32_t(next - position))) {
                return false;
            }
            position = next;
        }
        return true;
    }

    const bool raw_;
    const uint32_t sector_bytes_;
    const uint64_t begin_, end_;
    PsxSha256 sha_;
};

// ---- Expected bytes ----

void check_disc_writes(ModResolution& plan, PS1::ISOReader& disc) {
    std::map<std::pair<bool, uint32_t>, std::vector<const Write*>> by_sector;
    for (const Write& write : plan.writes) {
        const bool raw = write.target == ModPatchTarget::DISC_RAW;
        if (write.target != ModPatchTarget::MAIN_EXE) {
            by_sector[{raw, uint32_t(write.address / (raw ? RAW_BYTES : USER_BYTES))}].push_back(
                &write);
        }
    }
    for (const auto& [place, writes] : by_sector) {
        const auto [raw, lba] = place;
        const size_t size = raw ? RAW_BYTES : USER_BYTES;
        uint8_t sector[RAW_BYTES];
        if (!(raw ? disc.ReadRawSector(lba, sector) : disc.ReadSector(lba, sector))) {
            continue;  // then the game cannot read it either
        }
        for (const Write* write : writes) {
            const size_t at = size_t(write->address % size);
            const size_t length = std::min(write->expected.size(), size - at);
            if (!std::equal(sector + at, sector + at + length, write->expected.begin())) {
                plan.problems.push_back({write->package, write->feature, OTHER_EDITION,
                                         write->package + "/" + write->feature +
                                             ": other bytes than expected in sector " +
                                             std::to_string(lba) + " of the disc"});
            }
        }
    }
}

// Where overlays cover the executable, only the running game knows what it is like.
bool is_covered(const ModResolution& plan, const PS1::ISOFileEntry& file) {
    return std::any_of(
        plan.overlays.begin(), plan.overlays.end(), [&](const ModResolution::Overlay& overlay) {
            const uint64_t bytes =
                overlay.target == ModPatchTarget::DISC_RAW ? RAW_BYTES : USER_BYTES;
            const uint64_t end = file.lba + (file.size + USER_BYTES - 1) / USER_BYTES;
            return overlay.offset < end * bytes &&
                   overlay.offset + overlay.data.size() > file.lba * bytes;
        });
}

void check_code_writes(ModResolution& plan, PS1::ISOReader& disc) {
    const std::string name = disc_boot_file(disc);
    PS1::ISOFileEntry file;
    const bool any = std::any_of(plan.writes.begin(), plan.writes.end(), [](const Write& write) {
        return write.target == ModPatchTarget::MAIN_EXE;
    });
    if (!any || !disc.FindFile(name, &file) || file.size <= Tessarune::EXE_HEADER_BYTES ||
        file.size > Tessarune::EXE_MAX_RAM || is_covered(plan, file)) {
        return;
    }
    std::vector<uint8_t> program(file.size);
    program.resize(disc.ReadFile(name, program.data(), file.size));
    if (program.size() != file.size) {
        return;
    }
    const uint32_t start = psx_physical(load_le<uint32_t>(&program[0x18]));
    program.erase(program.begin(), program.begin() + Tessarune::EXE_HEADER_BYTES);
    for (const Write& write : plan.writes) {
        const uint32_t at = psx_physical(uint32_t(write.address)) - start;
        if (write.target == ModPatchTarget::MAIN_EXE && at < program.size() &&
            write.expected.size() <= program.size() - at &&
            !std::equal(write.expected.begin(), write.expected.end(), &program[at])) {
            plan.problems.push_back({write.package, write.feature, OTHER_EDITION,
                                     write.package + "/" + write.feature +
                                         ": other code than expected at " +
                                         fmt::format("0x{:08X}", uint32_t(write.address))});
        }
    }
}

}  // namespace

fs::path raw_image_path(std::string& reason) {
    const fs::path& disc = runtime_mods().base_disc_path;
    if (!equal_ignoring_case(disc.extension().string(), ".cue")) {
        return disc;
    }
    std::ifstream sheet(disc);
    if (!sheet) {
        reason = "cannot open disc CUE: " + disc.string();
        return {};
    }
    const auto skip_blanks = [](std::string_view& text) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    };
    for (std::string line; std::getline(sheet, line);) {
        std::string_view rest = line;
        skip_blanks(rest);
        if (rest.size() < 4 || !equal_ignoring_case(rest.substr(0, 4), "FILE")) {
            continue;
        }
        rest.remove_prefix(4);
        skip_blanks(rest);
        const bool quoted = rest.starts_with('"');
        rest.remove_prefix(quoted);
        const size_t end = rest.find_first_of(quoted ? "\"" : " \t\r");
        if (rest.empty() || (quoted && end == std::string_view::npos)) {
            continue;
        }
        return (disc.parent_path() / rest.substr(0, end)).lexically_normal();
    }
    reason = "disc CUE has no source file: " + disc.string();
    return {};
}

void check_texture_packs(ModResolution& plan) {
    for (const ModResolution::Plugin& plugin : plan.plugins) {
        const ModPackageRef package =
            plugin.plugin_id == "psx.hd-textures"
                ? runtime_mods().package_manager.selected_package(plugin.package)
                : nullptr;
        std::string reason;
        if (package && !texture_install_check(*package, plugin.feature, &reason, true)) {
            plan.problems.push_back({plugin.package, plugin.feature, reason, reason});
        }
    }
}

void check_covered_ranges(ModResolution& plan) {
    HostLaunchTimingScope timing(HostLaunchStage::OVERLAY_VERIFY);
    for (const ModResolution::Overlay& overlay : plan.overlays) {
        if (overlay.expected_sha256.empty()) {
            continue;
        }
        StockRange range(overlay);
        std::string detail;
        if (range.hash(detail) && range.digest() != overlay.expected_sha256) {
            detail =
                overlay.package + "/" + overlay.feature + ": stock overlay range checksum failed";
        }
        if (!detail.empty()) {
            plan.problems.push_back({overlay.package, overlay.feature, OTHER_EDITION, detail});
            return;  // the others may be long, and one is enough to stay out
        }
    }
    timing.mark_ok();
}

void check_expected_bytes(ModResolution& plan, const fs::path& disc_path) {
    PS1::ISOReader disc;
    if (!plan.writes.empty() && !disc_path.empty() && disc.Open(disc_path)) {
        check_disc_writes(plan, disc);
        check_code_writes(plan, disc);
    }
}

}  // namespace TessaruneV4
