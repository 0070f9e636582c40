#include "core/code/interpreter_sites.h"

#include <algorithm>
#include <array>

#include "core/code/backdrop_columns.h"
#include "core/code/code_coherence.h"
#include "core/cpu/gte_precision.h"
#include "core/cpu/interpreter.h"
#include "core/cpu/mips_instruction.h"
#include "core/memory/address_map.h"
#include "enhance/view_cone.h"
#include "enhance/wide_tags.h"
#include "enhance/widescreen.h"
#include "enhance/widescreen_sites.h"

int g_interpreter_sites_live;
int g_sprite_functions_live;
int g_translated_sites_live;

namespace {

// The lists that name an instruction.
class Lists {
  public:
    explicit Lists(Instruction in) : Lists(in.pc()) {}
    explicit Lists(uint32_t pc) {
        const auto& sites = widescreen_sites().listed;
        const uint32_t place = psx_physical(pc);
        const auto found =
            std::ranges::lower_bound(sites, place, {}, &WidescreenListedSite::address);
        lists_ = found != sites.end() && found->address == place ? found->lists : 0;
    }
    bool have(WidescreenSiteList list) const { return lists_ >> list & 1; }
    bool are_only(WidescreenSiteList list) const { return lists_ == 1u << list; }

  private:
    uint32_t lists_;
};

// Null for other code that stands there now.
template <typename Site>
const Site* site_at(const std::vector<Site>& sites, Instruction in) {
    const auto found = std::find_if(sites.begin(), sites.end(), [in](const Site& site) {
        return psx_same_place(site.address, in.pc()) && site.expected == in.word;
    });
    return found == sites.end() ? nullptr : &*found;
}

// ---- Culls that are found by themselves ---------------------------------------------------------

// What was found out about an instruction holds until code changes.
template <typename Found>
Found remembered(Instruction in, Found (*find)(uint32_t pc)) {
    struct Answer {
        uint32_t pc, generation, word;
        Found found;
    };
    static std::array<Answer, 8192> answers;
    Answer& answer = answers[(in.pc() >> 2) % answers.size()];
    if (answer.pc != in.pc() || answer.generation != g_dirty_ram_code_gen ||
        answer.word != in.word) {
        answer = {in.pc(), g_dirty_ram_code_gen, in.word, find(in.pc())};
    }
    return answer.found;
}

bool contains(const std::vector<uint32_t>& list, uint32_t value) {
    return std::find(list.begin(), list.end(), value) != list.end();
}

bool compares_with(uint32_t word, const std::vector<uint32_t>& sizes) {
    const Instruction in(word, 0);
    return (in.operation() == Operation::SLTI || in.operation() == Operation::SLTIU) &&
           contains(sizes, in.immediate());
}

struct Culls {
    bool compare, branch;
};

// A function that compares with the screen's width and its height drops what is outside. `pc` may
// be one of its comparisons, or the BLTZ before one.
Culls look_for_culls(uint32_t pc) {
    constexpr uint32_t AROUND = 512;  // bytes
    const WidescreenGame::Cull& cull = widescreen_game().cull;
    const uint32_t place = psx_physical(pc), start = place > AROUND ? place - AROUND : 0;
    const auto word_at = [place](int32_t words) { return fetch_word(place + 4 * words); };
    bool width = false, height = false;
    for (uint32_t at = start; at < place + AROUND; at += 4) {
        const uint32_t word = fetch_word(at);
        width |= compares_with(word, cull.screen_w_imms);
        height |= compares_with(word, cull.screen_h_imms);
    }
    if (!width || !height) {
        return {};
    }
    if (compares_with(word_at(1), cull.screen_w_imms)) {
        return {true, true};
    }
    // left = x + size; if (left < 0) ...; right = x - size; if (right >= width) ...
    const Instruction sum(word_at(-1), 0), branch(word_at(0), 0);
    if (sum.operation() == Operation::ADDU && sum.rd() == branch.rs()) {
        for (int32_t i = 1; i <= 4; ++i) {
            const Instruction difference(word_at(i), 0);
            if (difference.operation() == Operation::SUBU && difference.rs() == sum.rs() &&
                difference.rt() == sum.rt()) {
                return {true, compares_with(word_at(i + 1), cull.screen_w_imms) ||
                                  compares_with(word_at(i + 2), cull.screen_w_imms)};
            }
        }
    }
    return {true, false};
}

Culls culls_at(Instruction in) {
    return widescreen_game().cull.auto_screen_x ? remembered(in, look_for_culls) : Culls{};
}

// ---- Single instructions; `margin` is what the picture has more on each side, above 0 -----------

uint32_t sum(Instruction in, int32_t a, uint32_t result) {
    const Lists lists(in);
    const WidescreenGame& game = widescreen_game();
    const int32_t immediate = int32_t(in.signed_immediate());
    if (site_at(game.cull.angle, in)) {
        return uint32_t(psx_ws_angle_widen(immediate));
    }
    if (in.operation() == Operation::ADDIU && in.rs() == 0 && site_at(game.signed_x_bound, in)) {
        return uint32_t(psx_ws_screen_x_bound(immediate));
    }
    if (lists.have(WS_BIAS_LOWER)) {
        return uint32_t(a + immediate - psx_ws_activation_margin());
    }
    return lists.have(WS_BIAS) ? uint32_t(a + immediate + psx_ws_activation_margin()) : result;
}

uint32_t upper_half(Instruction in, uint32_t result) {
    const Lists lists(in);
    if (site_at(widescreen_game().signed_x_bound, in)) {
        return psx_ws_player_x_bound(result);
    }
    return lists.have(WS_SCREEN_X) ? uint32_t(psx_ws_screen_x_bound(int16_t(in.word))) << 16
                                   : result;
}

// One register holds x and y of a vertex, the other what all vertices before had in common. A
// negative x there means that all are beside the screen.
uint32_t in_common(const CPUState* cpu, Instruction in, int32_t margin, uint32_t result) {
    for (const WidescreenSxyCullSite& site : widescreen_game().cull.sxy) {
        const uint32_t* const end = site.fold_addresses + site.vertex_count;
        const auto vertex = std::find_if(site.fold_addresses, end, [in](uint32_t address) {
            return psx_same_place(address, in.pc());
        });
        bool same_code =
            vertex != end && fetch_word(site.consumer_address) == site.consumer_expected;
        for (uint32_t i = 0; same_code && i < site.vertex_count; ++i) {
            same_code = fetch_word(site.fold_addresses[i]) == site.fold_expected[i];
        }
        if (same_code) {
            const uint32_t reg = site.vertex_regs[vertex - site.fold_addresses];
            const bool visible = int16_t(cpu->gpr[reg]) >= -margin;
            return visible ? result & ~0x8000u : result;
        }
    }
    return result;
}

// The first or the last column of a backdrop, which is copied here.
uint32_t column(const CPUState* cpu, Instruction in, uint32_t result) {
    if (!widescreen_game().cull.auto_backdrop || !psx_ws_backdrop_preload()) {
        return result;
    }
    const BackdropBound bound = remembered(in, find_backdrop_bound);
    return bound.distance ? uint32_t(psx_ws_backdrop_value(int32_t(result), bound.is_last,
                                                           bound.distance, cpu, in.pc()))
                          : result;
}

// SLT and SLTU
uint32_t compared(const CPUState* cpu, Instruction in, int32_t a, int32_t b, int32_t margin,
                  uint32_t result) {
    const WidescreenGame::Cull& cull = widescreen_game().cull;
    const bool is_signed = in.operation() == Operation::SLT;
    if (!is_signed && site_at(cull.packed_x, in)) {  // in the upper halves
        const bool packed = b > 0 && b <= 0x400FFFF && int16_t(a) == 0 && int16_t(b) == 0;
        const int32_t x = (a >> 16) + margin;
        return packed ? x >= 0 && x < (b >> 16) + 2 * margin : result;
    }
    if (const WidescreenCullScaleSite* site = site_at(cull.scale, in)) {
        int32_t& operand = site->operand ? b : a;
        operand = psx_ws_cull_scale(operand, site->half_extent);
        return is_signed ? a < b : uint32_t(a) < uint32_t(b);
    }
    if (is_signed && view_cone_has_sites()) {
        result = view_cone_result(cpu, in, result);
    }
    if (const WidescreenCullKeepSite* site = site_at(cull.keep, in)) {
        return uint32_t(site->result);
    }
    if (!is_signed && Lists(in).have(WS_SCREEN_X)) {
        return int16_t(a) >= -4 * margin && int16_t(a) < b;
    }
    return result;
}

// SLTI and SLTIU
uint32_t compared_with_constant(const CPUState* cpu, Instruction in, int32_t a, int32_t margin,
                                uint32_t result) {
    const int32_t immediate = int32_t(in.signed_immediate());
    const bool is_signed = in.operation() == Operation::SLTI;
    const Lists lists(in);
    if (widescreen_sites().has_special) {
        if (is_signed && view_cone_has_sites()) {
            result = view_cone_result(cpu, in, result);
        }
        if (const WidescreenCullKeepSite* site = site_at(widescreen_game().cull.keep, in)) {
            return uint32_t(site->result);
        }
    }
    if (lists.have(WS_DEPTH)) {
        const int32_t bound = psx_ws_depth_bound(immediate);
        return is_signed ? a < bound : uint32_t(a) < uint32_t(bound);
    }
    const auto found = [in] {
        return contains(widescreen_game().cull.screen_w_imms, in.immediate()) &&
               culls_at(in).compare;
    };
    if (is_signed) {
        return immediate == 0 && lists.have(WS_SCREEN_X) ? a < -margin * 0x10000
               : lists.have(WS_SLTI_LOWER)               ? a < immediate - margin
               : lists.have(WS_SLTI) || found()          ? a < immediate + margin
                                                         : result;
    }
    return lists.have(WS_VXRANGE) ? uint16_t(a + margin) < uint32_t(immediate + 2 * margin)
           : lists.have(WS_RANGE)
               ? uint32_t(a) < uint32_t(immediate + 2 * psx_ws_activation_margin())
           : lists.have(WS_SCREEN_X) || found()
               ? uint32_t(int16_t(a) + margin) < uint32_t(immediate + 2 * margin)
               : result;
}

// Any branch that compares the result of NCLIP with 0.
bool is_taken_by_exact_sign(Instruction in, int32_t mac0, bool taken) {
    const bool tests_zero = in.operation() == Operation::BEQ || in.operation() == Operation::BNE;
    if (tests_zero && in.rt() != 0) {
        return taken;
    }
    const int sign = gte_nclip_exact_sign(mac0, in.pc());
    return tests_zero ? (sign == 0) == (in.operation() == Operation::BEQ)
                      : is_taken_by_sign(in, sign);
}

}  // namespace

// What lies on the console's screen lies on a wider one, too, so that most tests at its edges need
// no closer look.

static bool stays_left_of_edge(Instruction in, uint32_t result) {
    return result && in.operation() == Operation::SLTI && !widescreen_sites().has_special &&
           Lists(in).are_only(WS_SLTI);
}

static bool stays_right_of_edge(Instruction in, bool taken) {
    const bool is_bltz = in.operation() == Operation::REGIMM && in.rt() == 0;
    return !taken && is_bltz && !widescreen_sites().has_special;
}

uint32_t interpreter_site_result(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t result) {
    const Instruction in(word, pc);
    if (stays_left_of_edge(in, result)) {
        return result;
    }
    const int32_t margin = psx_ws_x_margin();
    if (margin <= 0) {  // the cone forgets what it has seen
        const bool may_be_cone =
            in.operation() == Operation::SLT || in.operation() == Operation::SLTI;
        return g_wide_pictures && may_be_cone && view_cone_has_sites()
                   ? view_cone_result(cpu, in, result)
                   : result;
    }
    const int32_t a = int32_t(cpu->gpr[in.rs()]), b = int32_t(cpu->gpr[in.rt()]);
    switch (in.operation()) {
        case Operation::ADDI:
        case Operation::ADDIU:
            return sum(in, a, result);
        case Operation::ORI:
            return in.rs() == 0 && site_at(widescreen_game().signed_x_bound, in)
                       ? uint32_t(psx_ws_screen_x_bound(int32_t(result)))
                       : result;
        case Operation::LUI:
            return upper_half(in, result);
        case Operation::SUB:
        case Operation::SUBU:
            return in.rs() == 0 && Lists(in).have(WS_NEGSUB) ? uint32_t(-margin - b) : result;
        case Operation::AND:
            return in_common(cpu, in, margin, result);
        case Operation::ADDU:
        case Operation::OR:
            return column(cpu, in, result);
        case Operation::SLT:
        case Operation::SLTU:
            return compared(cpu, in, a, b, margin, result);
        case Operation::SLTI:
        case Operation::SLTIU:
            return compared_with_constant(cpu, in, a, margin, result);
        default:
            return result;
    }
}

int interpreter_site_branch(CPUState* cpu, uint32_t pc, uint32_t word, int taken) {
    const Instruction in(word, pc);
    if (stays_right_of_edge(in, taken)) {
        return taken;
    }
    const int32_t margin = psx_ws_x_margin();
    if (margin <= 0) {
        return taken;
    }
    const int32_t value = int32_t(cpu->gpr[in.rs()]);
    const bool on_sign = in.operation() == Operation::REGIMM;
    const Lists lists(in);
    if (on_sign && in.rt() == 0) {  // BLTZ
        if (lists.have(WS_BLTZ)) {
            taken = value < -margin;
        } else if (lists.have(WS_SCREEN_X)) {
            taken = value < -margin * 0x10000;
        } else if (culls_at(in).branch) {
            taken = value < -margin;
        }
    } else if (on_sign && in.rt() == 1 && lists.have(WS_BGEZ)) {
        taken = value >= -margin;
    }
    if (taken && lists.have(WS_BRANCH_KEEP)) {
        taken = false;
    }
    if (!widescreen_sites().has_special) {
        return taken;
    }
    if (on_sign || in.operation() == Operation::BNE) {
        if (const auto* site = site_at(widescreen_game().cull.masked_reject, in)) {
            taken = (uint32_t(value) & site->reject_mask) != 0;
        }
    }
    if (lists.have(WS_NCLIP_EXACT)) {
        taken = is_taken_by_exact_sign(in, value, taken);
    }
    return psx_ws_nclip_branch(pc, word, value, taken != 0);
}

uint32_t interpreter_site_load(uint32_t pc, uint32_t word, uint32_t value) {
    const int32_t margin = psx_ws_x_margin(), x = int32_t(value);
    const Instruction in(word, pc);
    const Operation operation = in.operation();
    const bool is_word = operation == Operation::LW;
    if (margin <= 0 || (!is_word && operation != Operation::LH && operation != Operation::LHU)) {
        return value;
    }
    const Lists lists(in);
    if (is_word && lists.have(WS_VIEWPORT_WIDTH)) {
        return uint32_t(psx_ws_local_viewport_width(x));
    }
    if (is_word && lists.have(WS_PLANE_NX)) {
        return uint32_t(psx_ws_plane_nx(x));
    }
    if (is_word && lists.have(WS_XCLIP_LOAD)) {
        return uint32_t(psx_ws_xclip_bound(x));
    }
    if (operation == Operation::LH && lists.have(WS_BACKDROP_X)) {
        return uint32_t(psx_ws_backdrop_x(x));
    }
    if (lists.have(WS_CLIP_EDGE_X_LOAD)) {
        const int32_t width = int32_t(widescreen_game().cull.effective_clip_edge_width());
        return uint32_t(x == 0 ? -margin : x == width ? width + margin : x);
    }
    return value;
}

void interpreter_site_entry(CPUState* cpu, uint32_t pc) {
    if (Lists(pc).have(WS_SPRITE_FUNCTION)) {
        psx_ws_sprite_tag(cpu);
    }
}
