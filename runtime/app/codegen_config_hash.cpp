// FNV-1a over the configuration that generated code is compiled with. Cached libraries carry the
// result in their folder's name, so every byte of it is fixed: texts end in a zero, numbers are
// little-endian words, lists are sorted so that their order in the file does not matter.
#include <algorithm>
#include <string_view>
#include <tuple>

#include <fmt/format.h>

#include "app/game_config.h"
#include "core/memory/address_map.h"

namespace TessaruneV4 {

namespace {

class ConfigHash {
  public:
    void byte(uint8_t value) { state_ = (state_ ^ value) * 16777619u; }

    void word(uint32_t value) {
        for (int shift = 0; shift < 32; shift += 8) {
            byte(uint8_t(value >> shift));
        }
    }

    void tag(std::string_view text) {
        for (const char letter : text) {
            byte(uint8_t(letter));
        }
        byte(0);
    }

    void words(std::string_view name, std::vector<uint32_t> list) {
        std::sort(list.begin(), list.end());
        list.erase(std::unique(list.begin(), list.end()), list.end());
        tag(name);
        word(uint32_t(list.size()));
        for (const uint32_t value : list) {
            word(value);
        }
    }

    void words_if_any(std::string_view name, const std::vector<uint32_t>& list) {
        if (!list.empty()) {
            words(name, list);
        }
    }

    // `key` gives what the records are sorted by, `feed` hashes one.
    template <typename Record, typename Key, typename Feed>
    void records(std::string_view name, std::vector<Record> list, Key key, Feed feed) {
        std::sort(list.begin(), list.end(),
                  [&key](const Record& a, const Record& b) { return key(a) < key(b); });
        tag(name);
        word(uint32_t(list.size()));
        for (const Record& record : list) {
            feed(record);
        }
    }

    uint32_t value() const { return state_; }

  private:
    uint32_t state_ = 0x8FA669A6;
};

const auto by_address = [](const auto& site) { return std::tuple(site.address, site.expected); };
const auto by_masked_address = [](const auto& site) {
    return std::tuple(psx_physical(site.address), site.expected);
};

}  // namespace

uint32_t overlay_codegen_config_hash(const GameConfig& config) {
    const WidescreenGame::Cull& cull = config.widescreen.cull;
    ConfigHash hash;
    const auto feed_site = [&hash](const auto& site) {
        hash.word(site.address);
        hash.word(site.expected);
    };

    hash.words("sprite_tag_funcs", config.widescreen.sprite_tag_funcs);
    hash.words("mod_function_entry_funcs", config.recompiler.mod_function_entry_funcs);
    if (!cull.packed_x.empty()) {
        hash.records("cull_packed_x", cull.packed_x, by_masked_address, [&hash](const auto& site) {
            hash.word(psx_physical(site.address));
            hash.word(site.expected);
        });
    }
    if (!cull.masked_reject.empty()) {
        hash.records("cull_masked_reject", cull.masked_reject, by_masked_address,
                     [&hash](const auto& site) {
                         hash.word(psx_physical(site.address));
                         hash.word(site.expected);
                         hash.word(site.reject_mask);
                     });
    }
    hash.words_if_any("mod_instruction_sites", config.recompiler.mod_instruction_sites);
    if (!config.mod_immediate_sites.empty()) {
        const auto by_site = [](const ModImmediateSite& site) {
            return std::tuple(psx_physical(site.address), site.word);
        };
        hash.records("mod_immediate_sites", config.mod_immediate_sites, by_site,
                     [&hash](const ModImmediateSite& site) {
                         hash.word(psx_physical(site.address));
                         hash.word(site.word);
                         hash.word(site.group);
                         hash.word(site.value_count);
                         for (uint32_t i = 0; i < site.value_count; ++i) {
                             hash.word(site.values[i]);
                         }
                     });
    }

    const auto hash_lists = [&](bool at_end) {
        for (const WidescreenSiteKey& entry : WIDESCREEN_SITE_KEYS) {
            const auto& sites = cull.*entry.sites;
            if ((entry.hashed == WidescreenSiteKey::AT_END) == at_end &&
                (entry.hashed == WidescreenSiteKey::ALWAYS || !sites.empty())) {
                const std::string_view key = entry.key;
                hash.words(fmt::format("cull_{}", key.substr(0, key.rfind("_sites"))), sites);
            }
        }
    };
    hash_lists(false);
    hash.words("cull_w_imms", cull.screen_w_imms);
    hash.words("cull_h_imms", cull.screen_h_imms);
    hash.words("backdrop_x", config.widescreen.backdrop.x_sites);
    hash.words("backdrop_unsquash", config.widescreen.backdrop.unsquash_funcs);
    hash_lists(true);
    if (!cull.clip_edge_x_load_sites.empty()) {
        hash.word(cull.effective_clip_edge_width());
    }
    hash.words_if_any("local_viewport_width", config.netplay.local_viewport_width_sites);

    hash.tag("flags");
    hash.word(cull.auto_screen_x);
    hash.word(cull.auto_backdrop);
    hash.word(config.widescreen.bg2d.init_func);
    hash.word(cull.guard_pixels);
    hash.word(cull.activation_guard_pixels);

    hash.records("signed_x_bounds", config.widescreen.signed_x_bound, by_address, feed_site);
    hash.records("cull_keep", cull.keep, by_address, [&hash](const auto& site) {
        hash.word(site.address);
        hash.word(site.expected);
        hash.word(uint32_t(site.result));
    });
    if (!cull.sxy.empty()) {
        const auto by_first_fold = [](const auto& site) { return site.fold_addresses[0]; };
        hash.records("cull_sxy", cull.sxy, by_first_fold, [&hash](const auto& site) {
            hash.word(site.vertex_count);
            for (uint32_t i = 0; i < site.vertex_count; ++i) {
                hash.word(site.fold_addresses[i]);
                hash.word(site.fold_expected[i]);
                hash.word(site.vertex_regs[i]);
            }
            hash.word(site.consumer_address);
            hash.word(site.consumer_expected);
        });
    }
    if (!cull.scale.empty()) {
        hash.records("cull_scale", cull.scale, by_address, [&hash](const auto& site) {
            hash.word(site.address);
            hash.word(site.expected);
            hash.word(site.operand);
            hash.word(uint32_t(site.half_extent));
        });
    }
    hash.records("cull_angle", cull.angle, by_address, feed_site);

    const WidescreenAspectCone& cone = cull.aspect_cone;
    hash.records("aspect_cone", cone.sites, by_address, [&hash](const auto& site) {
        for (const uint32_t value : {site.address, site.expected, uint32_t(site.cosine_threshold),
                                     site.object_reg, site.x_reg, site.z_reg, site.y_reg}) {
            hash.word(value);
        }
        hash.word(uint32_t(site.queue_guard));
    });
    hash.word(cone.forward_addr);
    constexpr uint32_t USUAL_OFFSETS[] = {0, 2, 4};
    if (!std::equal(std::begin(USUAL_OFFSETS), std::end(USUAL_OFFSETS), cone.forward_offsets)) {
        for (const uint8_t letter : {0x53, 0x49, 0x58, 0x41}) {
            hash.byte(letter);
        }
        for (const uint32_t offset : cone.forward_offsets) {
            hash.word(offset);
        }
    }
    for (const uint32_t value : {cone.object_type_offset, cone.object_reg, cone.x_reg, cone.z_reg,
                                 cone.y_reg, cone.hysteresis_pixels, cone.queue_reserve}) {
        hash.word(value);
    }
    for (const auto* values :
         {&cone.queue_count_addrs, &cone.queue_capacities, &cone.queue_type_masks}) {
        for (const uint32_t value : *values) {
            hash.word(value);
        }
    }

    const auto by_patch = [](const RecompilerPatch& patch) {
        return std::tuple(psx_physical(patch.address), patch.expected, patch.replacement);
    };
    hash.records("instruction_patches", config.recompiler.patches, by_patch,
                 [&hash](const RecompilerPatch& patch) {
                     hash.word(psx_physical(patch.address));
                     hash.word(patch.expected);
                     hash.word(patch.replacement);
                 });

    // The one list in which a repeated address counts.
    std::vector<uint32_t> batch = config.recompiler.load_charge_batch_funcs;
    std::sort(batch.begin(), batch.end());
    hash.tag("load_charge_batch");
    hash.word(config.recompiler.load_charge_batch);
    hash.word(uint32_t(batch.size()));
    for (const uint32_t address : batch) {
        hash.word(address);
    }
    return hash.value();
}

}  // namespace TessaruneV4
