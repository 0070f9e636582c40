// What the set-up host's source files share: where the game's project has what, and the state of
// this installation.
//
// The launcher runs one job at a time, on its own thread, and the main thread leaves the state
// alone meanwhile; only `tools` may be used by both at once.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "codegen/setup_host.h"
#include "support/child_process.h"
#include "support/file_reader.h"

constexpr size_t SETUP_MOST_DISCS = 8;

// The game's project. Paths are relative to its root.
constexpr char PROJECT_NAME[] = "TinplateDerby";
constexpr char PROJECT_CLI[] = "tessarune/tessarune_cli.py";  // the recompiler
constexpr char PROJECT_GAME_CONFIG[] = "game.toml";           // by it the root is known, too
constexpr char PROJECT_CMAKE_TARGET[] = "ver-azuzira";
constexpr char PROJECT_PROGRAM[] = "TinplateDerby_Recompiled";
// The generated file that shows that the game's code is there.
constexpr char PROJECT_GAME_DISPATCH[] = "generated/SCUS_977.31_dispatch.c";

// Environment variable: anything but 0, and the set-up is due, whatever is there.
constexpr char FORCE_SETUP_VARIABLE[] = "TINPLATEDERBYPORT_FORCE_SETUP";

struct CodegenHostState {
    // Found anew by every set-up.
    bool usable = false;  // root, recompiler and game configuration are there
    std::filesystem::path project_root, cli, game_config;
    std::string python, cmake;  // commands
    std::filesystem::path build_dir, expected_exe;
    std::filesystem::path toolchain_bin;             // of a portable toolchain
    std::filesystem::path remembered_toolchain_bin;  // ... that the recompiler has told of
    std::vector<std::string> configured_discs;
    struct {
        std::string program, game_config, disc;
    } start;  // see CodegenHostStart

    // The player's choices hold for the whole process.
    std::string staged_bios;   // absolute path of a retail image; empty: the built-in one
    bool bios_chosen = false;  // the player, or an earlier run, has said which
    std::vector<std::string> wizard_discs;

    // What the recompiler has told of the last disc: the game's own configuration.
    std::string made_disc, made_config;

    std::string toolchain_note;     // what to do about missing build tools
    std::string loop_breaker_note;  // why generating again would not help

    ChildGroup tools;  // whatever works for the set-up
};

// Never destroyed: when the process ends, the launcher's job may still look at it.
inline CodegenHostState& codegen_host_state() {
    static CodegenHostState& state = *new CodegenHostState;
    return state;
}

// ---- Small helpers ----

inline std::string usual_text(const char* text, const char* usual) {
    return text && *text ? text : usual;
}

// Without the line's end and blanks before it; empty when there is no such file.
std::string first_line_of(const std::filesystem::path& path);

// Puts the reason into the caller's buffer. Always 0, the answer of a job that failed.
int setup_failed(char* error, int error_size, std::string_view reason);

// ---- The installation (setup_host.cpp) ----

bool discover_project_root();
bool bios_backends_missing();
bool tessarune_codegen_host_sources_missing();

// The configuration that describes the game on this disc.
std::filesystem::path game_config_for(const std::string& disc);

// ---- Generate and rebuild (generate_rebuild.cpp) ----

int host_prepare_generate(const char* disc, char* out, int out_size, char* error, int error_size,
                          BrannicLauncherProgress progress, void* context);
int host_rebuild_game(const char* disc, char* out, int out_size, char* error, int error_size,
                      BrannicLauncherProgress progress, void* context);
int host_pgo_optimize(const char* disc, char* out, int out_size, char* error, int error_size,
                      BrannicLauncherProgress progress, void* context);

// Asks the running job to end, and when it is asked again after a while, makes it. Any thread.
void host_stop_job();

// Why the sources are missing although they were made a short while ago; null: they were not.
const char* host_loop_breaker_note();
void host_clear_generate_stamp();

// ---- Build tools (build_tools.cpp) ----

extern const char MISSING_BUILD_TOOLS[];

bool find_python();
bool host_system_toolchain_ready();
std::string missing_build_tools();  // what to tell the player; empty: all are there
bool host_portable_cmake_ready();
bool host_system_compiler_ready();
bool resolve_toolchain_bin();

int host_toolchain_is_ready();
int host_ensure_toolchain_with_progress(int mode, const char* zip, char* error, int error_size,
                                        BrannicLauncherProgress progress, void* context);
int host_toolchain_update_available(char* current, int current_size, char* latest, int latest_size);
const char* host_toolchain_repair_note();

// The portable toolchain's place, for programs that are started.
std::vector<std::string> toolchain_environment();

// ---- The player's choices (setup_choices.cpp) ----

int host_persist_setup(void* unused, const char* disc, const char* bios);
int host_persist_setup_discs(void* unused, const char* const* discs, int count, const char* bios);
void host_update_disc_set(const std::filesystem::path& game_config,
                          BrannicLauncherProgress progress, void* context);

// Looks for a retail image when nobody has chosen one; the staged one is then it.
void resolve_bios_arg();

// The file's real path, looked for from here, from the project and beside the program; empty: none.
std::string absolutize_existing_file(const std::string& path);
