#include "app/bios_build_config.h"

#include "app/game_config.h"
#include "settings/folders.h"
#include "support/toml_keys.h"

namespace TessaruneV4 {

namespace {

void read_program(TomlTable table, BiosBuildConfig& config) {
    auto& program = config.program;
    program.name = table.required_text("name");
    take(program.id, table.text("id"));
    std::string image;
    table.check(take(image, table.text("rom")) || take(image, table.text("exe")),
                "[program] missing 'rom' or 'exe' field");
    program.image = host_resolve(config.project_root, image);
    program.load_address = table.required_hex("load_address");
    program.text_size = table.required_hex("text_size");
    take(program.entry_pc, table.hex("entry_pc"));
    take(program.sha256, table.table("image").text("sha256"));
    take(program.redistributable, table.table("image").boolean("redistributable"));
}

void read_address_model(TomlTable table, BiosBuildConfig& config) {
    constexpr uint32_t PHYSICAL = 0x1FFFFFFF;
    table.check(!table || table.hex("normalize_mask") == PHYSICAL,
                "address_model.normalize_mask must be 0x1FFFFFFF");
    for (const TomlTable& entry : table.tables("copy")) {
        BiosAddrCopy copy = {};
        copy.name = entry.required_text("name");
        copy.rom_lo = entry.required_hex("rom_lo");
        copy.rom_hi = entry.required_hex("rom_hi");
        copy.ram_lo = entry.required_hex("ram_lo");
        copy.runtime_base = entry.required_hex("runtime_base");
        const std::string key = entry.required_text("dispatch_key");
        entry.check(key == "ram" || key == "rom",
                    "address_model.copy '{}': dispatch_key must be \"ram\" or \"rom\", got '{}'",
                    copy.name, key);
        copy.keyed_by_ram = key == "ram";
        copy.kernel_bless = entry.is_true("kernel_bless");
        config.recompiler.copies.push_back(std::move(copy));
    }
}

void read_install_slots(TomlTable table, BiosBuildConfig& config) {
    using Resume = BiosInstallSlot::Resume;
    for (const TomlTable& entry : table.tables("install_slots")) {
        const uint32_t address = entry.required_hex("ram_addr");
        const uint32_t size = entry.required_hex("len");
        const std::string word = entry.required_text("resume");
        entry.check(word == "jalr" || word == "fallthrough" || word == "none",
                    "install_slots 0x{:08X}: resume must be \"jalr\", \"fallthrough\" or \"none\", "
                    "got '{}'",
                    address, word);
        config.recompiler.install_slots.push_back({address, size,
                                                   word == "jalr"   ? Resume::JALR
                                                   : word == "none" ? Resume::NONE
                                                                    : Resume::FALL_THROUGH});
    }
}

void read_recompiler(TomlTable table, BiosBuildConfig& config) {
    auto& recompiler = config.recompiler;
    const std::optional<std::string> seeds = table.text("seeds");
    table.check(seeds.has_value(), "[recompiler] missing 'seeds' field");
    recompiler.seeds = host_resolve(config.project_root, *seeds);
    recompiler.out_dir =
        host_resolve(config.project_root, table.text("out_dir").value_or("generated"));
    take(recompiler.strict, table.boolean("strict"));
    recompiler.out_stem =
        table.text("out_stem").value_or(derive_out_stem(config.program.image.filename().string()));

    for (const TomlTable& entry : table.tables("bios_vectors")) {
        recompiler.bios_vectors.push_back(
            {entry.required_hex("ram_addr"), entry.required_integer("index_reg"),
             entry.required_hex("table_rom_addr"), entry.required_integer("table_count"),
             entry.required_hex("table_ram_addr")});
    }
    for (const TomlTable& entry : table.tables("bios_aliases")) {
        recompiler.bios_aliases.push_back(
            {entry.required_hex("ram_addr"), entry.required_hex("target_key")});
    }
    read_address_model(table.table("address_model"), config);
    read_install_slots(table, config);
    const TomlTable exports = table.table("runtime_exports");
    take(recompiler.shell_entry_phys, exports.hex("shell_entry_phys"));
    take(recompiler.deliver_event_ret, exports.hex("deliver_event_ret"));
}

}  // namespace

BiosBuildConfig load_bios_config(const std::filesystem::path& file) {
    BiosBuildConfig config;
    config.config_path = host_resolve(std::filesystem::current_path(), file);
    config_check(path_exists(config.config_path), "config file not found: {}",
                 config.config_path.string());
    config.project_root = find_project_root(config.config_path);
    const TomlFile document(config.config_path);
    const TomlTable root = document.root();
    root.check(!root.has("runtime"),
               "a BIOS profile has no [runtime] block — it describes an image, not a preference.");
    const TomlTable program = root.table(root.has("program") ? "program" : "game");
    root.check(bool(program), "missing [program] (or [game]) block");
    read_program(program, config);
    root.check(root.has("recompiler"), "missing [recompiler] block");
    read_recompiler(root.table("recompiler"), config);
    return config;
}

}  // namespace TessaruneV4
