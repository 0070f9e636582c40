#include "mods/plugin_reports.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "mods/plugin_api.h"
#include "mods/plugin_calls.h"

namespace {

constexpr size_t MOST_COMMANDS = 16, MOST_COUNTERS = 128, LONGEST_NAME = 63;

struct Command {
    std::string name;
    PsxModCommand run;
};

struct Commands {
    std::mutex lock;
    std::vector<Command> all;

    PsxModCommand* find(const char* name) {
        const auto command = std::find_if(all.begin(), all.end(),
                                          [=](const Command& other) { return other.name == name; });
        return command == all.end() ? nullptr : &command->run;
    }
};

Commands& commands() {
    static Commands registered;  // plugins register before `main`
    return registered;
}

// Plain arrays: counting neither allocates nor frees.
struct Counters {
    const char* names[MOST_COUNTERS];
    uint64_t values[MOST_COUNTERS];
    uint64_t frames[MOST_COUNTERS];
    uint64_t count;
    uint64_t overflow;
};
Counters s_counters;

}  // namespace

int psx_mod_register_command(const char* name, PsxModCommand command) {
    if (!name || !*name || std::strlen(name) > LONGEST_NAME || !command) {
        return 0;
    }
    const std::lock_guard guard(commands().lock);
    if (PsxModCommand* registered = commands().find(name)) {
        *registered = command;
        return 1;
    }
    if (commands().all.size() == MOST_COMMANDS) {
        return 0;
    }
    commands().all.push_back({name, command});
    return 1;
}

int psx_mod_run_command(const char* name, const char* argument, char* output, int capacity) {
    if (!name || !output || capacity < 1) {
        return -1;
    }
    PsxModCommand run = nullptr;
    {
        const std::lock_guard guard(commands().lock);
        if (const PsxModCommand* registered = commands().find(name)) {
            run = *registered;
        }
    }
    if (!run) {
        return -1;
    }
    output[0] = '\0';
    const int result = run(argument ? argument : "", output, capacity);
    output[capacity - 1] = '\0';
    return result;
}

void psx_mod_counter_add(const char* name, uint32_t amount) {
    if (!name || !*name) {
        return;
    }
    Counters& c = s_counters;
    uint64_t i = 0;
    while (i < c.count && c.names[i] != name && std::strcmp(c.names[i], name) != 0) {
        ++i;
    }
    if (i == MOST_COUNTERS) {
        c.overflow += amount;
        return;
    }
    if (i == c.count) {
        c.names[c.count++] = name;
    }
    c.values[i] += amount;
    c.frames[i] = TessaruneV4::vblank_sequence;
}

uint64_t psx_mod_counters_snapshot(const char** names, uint64_t* values, uint64_t* frames,
                                   int capacity, uint64_t* overflow) {
    const size_t count = size_t(std::clamp<int64_t>(capacity, 0, int64_t(s_counters.count)));
    std::copy_n(s_counters.names, count, names);
    std::copy_n(s_counters.values, count, values);
    std::copy_n(s_counters.frames, count, frames);
    if (overflow) {
        *overflow = s_counters.overflow;
    }
    return s_counters.count;
}
