// Patches of the packages as guarded writes, with the values of options put into their bytes.
#include <algorithm>
#include <optional>

#include "mods/manifest_values.h"
#include "mods/plan_building.h"

namespace TessaruneV4 {

namespace {

using Write = ModResolution::Write;

struct PatchContext {
    const ModPackage& package;
    const ModSelection& selection;
    const ModPatch& patch;

    std::string value_of(const std::string& option) const {
        return effective_option_value(package, selection, patch.feature, option);
    }

    // The option's value with the addend, when it is a number that the encoding can hold.
    std::optional<uint64_t> encodable(const std::string& option, int64_t addend,
                                      ModValueEncoding encoding) const {
        int64_t value = 0;
        if (!parse_canonical_int64(value_of(option), value) ||
            __builtin_add_overflow(value, addend, &value) || value < 0 ||
            value > value_encoding_max(encoding)) {
            return std::nullopt;
        }
        return uint64_t(value);
    }
};

std::vector<uint8_t> little_endian(uint64_t value, size_t width) {
    std::vector<uint8_t> bytes(width);
    for (uint8_t& byte : bytes) {
        byte = uint8_t(value);
        value >>= 8;
    }
    return bytes;
}

// The pieces that a value is written as: one, or the two immediates of an instruction pair.
std::vector<Write::Field> encode(uint64_t value, ModValueEncoding encoding, uint64_t offset) {
    if (encoding == ModValueEncoding::MIPS_LUI_ORI_U32) {
        return {{offset, little_endian(value >> 16, 2)},
                {offset + 4, little_endian(value & 0xFFFF, 2)}};
    }
    return {{offset, little_endian(value, value_encoding_width(encoding))}};
}

bool integer_condition_holds(const PatchContext& context) {
    const ModPatch& patch = context.patch;
    int64_t value = 0;
    if (!patch.has_when_integer) {
        return true;
    }
    if (!parse_canonical_int64(context.value_of(patch.when_integer_option), value)) {
        return false;
    }
    const int64_t other = patch.when_integer_value;
    switch (patch.when_integer_op) {
        case ModIntegerPredicateOp::EQ:
            return value == other;
        case ModIntegerPredicateOp::NE:
            return value != other;
        case ModIntegerPredicateOp::LT:
            return value < other;
        case ModIntegerPredicateOp::LE:
            return value <= other;
        case ModIntegerPredicateOp::GT:
            return value > other;
        case ModIntegerPredicateOp::GE:
            return value >= other;
    }
    return false;
}

// The builders of one write return false when there is nothing to write; `failed` then names the
// option whose value does not fit, if that is the reason.

bool build_computed(const PatchContext& context, Write& write, std::string& failed) {
    const ModPatch& patch = context.patch;
    const std::string& option = patch.replace_option;
    const ModOption* declared = find_option(context.package, patch.feature, option);
    if (patch.omit_when_default && declared &&
        context.value_of(option) == declared->default_value) {
        return false;
    }
    const std::optional<uint64_t> value =
        context.encodable(option, patch.replace_addend, patch.replace_encoding);
    if (!value) {
        failed = "replace_from option " + option;
        return false;
    }
    write.replacement = write.expected;
    for (const Write::Field& piece :
         encode(*value, patch.replace_encoding, uint64_t(patch.replace_offset))) {
        std::copy(piece.bytes.begin(), piece.bytes.end(),
                  write.replacement.begin() + ptrdiff_t(piece.offset));
    }
    return patch.omit_when_default || write.replacement != write.expected;
}

bool build_sparse(const PatchContext& context, Write& write, std::string& failed) {
    for (const ModPatchField& field : context.patch.fields) {
        std::vector<Write::Field> pieces = {{uint64_t(field.offset), field.replace}};
        if (field.replace.empty()) {
            const std::optional<uint64_t> value =
                context.encodable(field.option, field.addend, field.encoding);
            if (!value) {
                failed = "sparse field option " + field.option;
                return false;
            }
            pieces = encode(*value, field.encoding, uint64_t(field.offset));
        }
        for (Write::Field& piece : pieces) {
            if (!std::equal(piece.bytes.begin(), piece.bytes.end(),
                            write.expected.begin() + ptrdiff_t(piece.offset))) {
                write.fields.push_back(std::move(piece));
            }
        }
    }
    std::sort(write.fields.begin(), write.fields.end(),
              [](const Write::Field& a, const Write::Field& b) { return a.offset < b.offset; });
    return !write.fields.empty();
}

}  // namespace

void build_derived_discs(const PlanContext& context, const ModPackage& package,
                         ModResolution& plan) {
    const ModSelection& selection = context.selection_of(package.id);
    if (package.features.empty() || !package.features[0].legacy || !selection.enabled) {
        return;
    }
    for (const ModDerivedDisc& disc : package.derived_discs) {
        if (conditions_match(package, selection, package.features[0].id, disc.conditions)) {
            plan.derived_discs.push_back({disc.kind, disc.patch, disc.patch_sha256,
                                          uint64_t(disc.output_size), disc.output_sha256,
                                          package.id});
        }
    }
}

void build_writes(const PlanContext& context, const ModPackage& package, ModResolution& plan) {
    const ModSelection& selection = context.selection_of(package.id);
    std::vector<const ModPatch*> patches;
    for (const ModPatch& patch : package.patches) {
        if (entry_applies(package, selection, patch) &&
            integer_condition_holds({package, selection, patch})) {
            patches.push_back(&patch);
        }
    }
    std::stable_sort(patches.begin(), patches.end(),
                     [](const ModPatch* a, const ModPatch* b) { return a->order < b->order; });
    for (const ModPatch* patch : patches) {
        const PatchContext one{package, selection, *patch};
        Write write{patch->target, uint64_t(patch->address), patch->expected, {}, {}, package.id,
                    patch->feature};
        std::string failed;
        bool writes = true;
        if (!patch->fields.empty()) {
            writes = build_sparse(one, write, failed);
        } else if (!patch->replace_option.empty()) {
            writes = build_computed(one, write, failed);
        } else {
            write.replacement = patch->replace;
        }
        if (writes) {
            plan.writes.push_back(std::move(write));
        } else if (!failed.empty()) {
            plan.problems.push_back(
                {package.id, patch->feature, "cannot write one of its numbers into the game",
                 package.id + "/" + patch->feature + ": could not encode " + failed});
        }
    }
}

}  // namespace TessaruneV4
