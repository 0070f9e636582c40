// The geometry coprocessor and the exact positions beside its registers.
#include "core/cpu/gte_precision.h"

#include "core/cpu/gte.h"
#include "core/cpu/pgxp.h"
#include "debug/commands/command.h"
#include "debug/hooks.h"
#include "enhance/widescreen.h"
#include "gpu/projection_switches.h"

namespace {

void handle_gte_state(const char*, Reply& reply) {
    if (!debug_cpu_ptr) {
        return reply.fail("no cpu");
    }
    reply.add({{"gte_exec", gte_get_exec_count()},
               {"gte_ctrl", words(debug_cpu_ptr->gte_ctrl, 32)},
               {"gte_data", words(debug_cpu_ptr->gte_data, 32)}});
}

constexpr Command ROWS[] = {
    {"gte_state", "", handle_gte_state},
};

}  // namespace

const CommandFamily geometry_commands = ROWS;
