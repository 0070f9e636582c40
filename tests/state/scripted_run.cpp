// The game itself, doing at certain frames what a player would do with its states. The script
// stands in STATE_SCRIPT: words FRAME:ACTION or FRAME:ACTION:SLOT in order. Frames count from the
// start of the program, also over loads.
//
//   save, load   ask for it, as the save-state menu does
//   measure      print how long it takes to keep the machine in memory, and to put it back
//   digest       print the machine's fingerprints from here on, once a frame
//   shake        from here on save every SLOT frames, and go back in the middle between two saves
//   damage       from here on load damaged copies of the slot's state, one every ten frames
//   quit         end the program
#include <cstdio>
#include <cstdlib>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "debug/hooks.h"
#include "frontend/host_services.h"
#include "state/save_slots.h"
#include "state/slot_files.h"
#include "state/state_digest.h"
#include "state/state_file.h"
#include "support/bytes.h"

int run_program(int argc, char** argv);  // the program's own main

namespace {

struct Step {
    unsigned frame;
    std::string action;
    int slot;
};

std::vector<Step> script;
size_t next_step;
unsigned frame;
bool prints_digests;
unsigned shake_period;  // 0: none
int damaged_slot = -1;  // none

void print_digest() {
    CPUState cpu = *debug_cpu_ptr;
    cpu.pc = 0;
    const StateDigest digest = digest_state(cpu);
    std::printf("digest");
    for (uint32_t part : digest.parts) {
        std::printf(" %08x", part);
    }
    std::printf("\n");
}

void measure() {
    constexpr int rounds = 200;
    const StateIdentity identity = {};
    CPUState cpu = *debug_cpu_ptr;
    StateBytes state;
    boot_state_write(cpu, identity, StateForm::RAW, state);
    const double start = boot_state_mono_ms();
    for (int i = 0; i < rounds; i++) {
        boot_state_write(cpu, identity, StateForm::RAW, state);
    }
    const double written = boot_state_mono_ms();
    for (int i = 0; i < rounds; i++) {
        boot_state_load(state, identity, cpu);
    }
    const double loaded = boot_state_mono_ms();
    std::vector<uint32_t> thumbnail(size_t(SAVE_THUMB_WIDTH) * SAVE_THUMB_HEIGHT);
    for (int i = 0; i < rounds; i++) {
        draw_thumbnail(thumbnail.data(), 0);
    }
    const double drawn = boot_state_mono_ms();
    std::fprintf(stderr, "measure: snapshot %.3f ms, restore %.3f ms, thumbnail %.3f ms\n",
                 (written - start) / rounds, (loaded - written) / rounds,
                 (drawn - loaded) / rounds);
}

// One wrong bit, in small sections as often as in large ones.
void load_damaged_state() {
    static std::mt19937 random{1};
    uint8_t* state;
    size_t size;
    if (!savestate_read_slot(damaged_slot, &state, &size)) {
        return;
    }
    std::vector<std::pair<size_t, size_t>> sections = {{0, 36}};  // begin and length
    for (size_t at = 36; at < size; at += sections.back().second) {
        sections.emplace_back(at, 16 + load_le<uint64_t>(state + at + 8));
    }
    const auto [begin, length] = sections[random() % sections.size()];
    const size_t at = begin + random() % length;
    state[at] ^= uint8_t(1 << random() % 8);
    std::fprintf(stderr, "damaged at %zu\n", at);
    savestate_request_load_blob_protocol(state, size);
    std::free(state);
}

void take(const Step& step) {
    if (step.action == "save") {
        savestate_request_save(step.slot);
    } else if (step.action == "load") {
        savestate_request_load(step.slot);
    } else if (step.action == "measure") {
        measure();
    } else if (step.action == "digest") {
        prints_digests = true;
    } else if (step.action == "shake") {
        shake_period = unsigned(step.slot);
    } else if (step.action == "damage") {
        damaged_slot = step.slot;
    } else if (step.action == "quit") {
        std::exit(0);
    }
}

void at_frame() {
    frame++;
    if (prints_digests) {
        print_digest();
    }
    if (shake_period && frame % shake_period == 0) {
        savestate_request_save(0);
    } else if (shake_period && frame % shake_period == shake_period / 2) {
        savestate_request_load(0);
    }
    if (damaged_slot >= 0 && frame % 10 == 0) {
        load_damaged_state();
    }
    while (next_step < script.size() && script[next_step].frame <= frame) {
        take(script[next_step++]);
    }
}

}  // namespace

int main(int argc, char** argv) {
    const char* text = std::getenv("STATE_SCRIPT");
    std::istringstream words(text ? text : "");
    for (std::string word; words >> word;) {
        char action[16] = "";
        Step step = {};
        if (std::sscanf(word.c_str(), "%u:%15[a-z]:%d", &step.frame, action, &step.slot) < 2) {
            std::fprintf(stderr, "scripted_run: %s?\n", word.c_str());
            return 2;
        }
        step.action = action;
        script.push_back(step);
    }
    mod_register_frame_hook(at_frame);
    return run_program(argc, argv);
}
