// Compiles captured overlay code into native libraries, in a child process while the game runs. A
// failed run is tried again after a while that grows to five minutes. Emulation thread only; set up
// before the guest runs.
#pragma once

#include <stdint.h>
#include <filesystem>
#include <string>

typedef struct CodeProvider {
    const char* name;
    int (*configured)(void);
    int (*request)(void);  // 1: a run was started
    int (*busy)(void);     // a run goes on, or its result is not taken up yet
    void (*poll)(void);    // once per guest frame
} CodeProvider;

const CodeProvider* code_provider_active(void);
int autocompile_busy(void);
int autocompile_has_failed(void);      // the last run; what it was given is still to be compiled
uint32_t autocompile_idle_runs(void);  // the last ones in a row that had nothing to compile
void autocompile_shutdown(void);

// Why nothing becomes native for the rest of this run; null: all is well.
const char* autocompile_degraded_reason(void);
int autocompile_status_json(char* text, int size);

// Which compiler makes the libraries: a full one, or a small one that ships with the program.
enum class OverlayBackend { GCC = 1, TCC = 3 };

const char* overlay_backend_name(OverlayBackend backend);

// `wanted` is "gcc", "tcc", "auto-no-gcc", or anything else for the best that there is.
// PSX_OVERLAY_BACKEND wins.
OverlayBackend overlay_backend_resolve(const std::string& wanted, bool gcc_available);

bool autocompile_toolchain_available();  // PATH has a C compiler

// The tools that lie beside the program, for code that is compiled later.
struct OverlayToolchain {
    std::filesystem::path folder;
    std::string gcc;  // the one to use instead of the system's; empty: none

    explicit OverlayToolchain(const std::filesystem::path& beside);
    std::filesystem::path python() const { return folder / "python/bin/python3"; }
    std::filesystem::path tcc() const { return folder / "tcc/tcc"; }
    bool has_gcc() const { return !gcc.empty() || autocompile_toolchain_available(); }
};

// Whether the headers that libraries are compiled with belong to this program. If not, that is the
// degraded reason.
bool autocompile_check_toolchain_hash(const std::string& include_folder, uint32_t hash);

// `command` goes to the shell. What it prints must have a line
//   PSX_SHARD_RESULT ok=N failed=N skipped=N [KEY=N]...
// with numbers of libraries, and the new ones must lie in their folder (codegen/overlay_cache.h)
// when it ends with 0. PSX_OVERLAY_ variables tell it what else stands here.
struct CompileCommand {
    std::string command;
    std::string folder;  // to run in; empty: ours
    std::string cache_folder, captures;
    std::string game_key;
    uint32_t game_code;
};
void autocompile_configure(const CompileCommand& command);
