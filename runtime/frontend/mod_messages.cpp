#include "frontend/mod_messages.h"

#include <cstdio>

#include "frontend/hooks.h"
#include "mods/mod_session.h"

using namespace TessaruneV4;

void tell_mod_problems() {
    constexpr int MESSAGE_MS = 10000;
    std::string shown;
    int others = -1;
    for (const ModProblem& problem : mod_problems()) {
        if (problem.effect == ModProblem::Effect::NOTICE) {
            continue;
        }
        const std::string text = mod_problem_text(problem);
        std::fprintf(stderr, "tessarune: mod %s: %s (%s)\n",
                     problem.effect == ModProblem::Effect::LEFT_OUT ? "left out" : "changed",
                     text.c_str(), problem.detail.c_str());
        shown = shown.empty() ? text : shown;
        others++;
    }
    if (others > 0) {
        shown = std::to_string(others + 1) + " mods have a problem: see the launcher's Mods page";
    }
    host_osd_push(shown.c_str(), MESSAGE_MS);
}
