// Prepares everything that makes interpreted code native: the place for captures, the libraries
// that are there already, and the compiler. Start-up runs this on a thread of its own while the
// launcher comes up, and waits for it before the guest's memory exists.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

struct OverlayWorkerInputs {
    std::filesystem::path folder;          // the player's, where captures and libraries lie
    std::filesystem::path program_folder;  // where the program's own file lies
    std::filesystem::path project_root;
    std::filesystem::path game_config;  // empty: none
    std::string game_id;
    uint32_t config_hash;                // of all that changes generated code
    std::vector<uint32_t> native_block;  // guest addresses that stay interpreted
    bool capture_history;
    std::string capture_history_folder;    // relative to the project; empty: no copies
    std::string backend;                   // see overlay_backend_resolve
    std::string gcc_command, tcc_command;  // instead of our own; empty: none
};

// Returns what the player should know, or null. Throws when not even a place for captures can be
// found.
const char* prepare_overlays(const OverlayWorkerInputs& inputs);

// Where captures go: PSX_OVERLAY_CAPTURES or PSX_OVERLAY_CAPTURE_ROOT, from the environment or a
// .tessarune.env or .env file, else the player's folder.
std::filesystem::path resolve_overlay_capture_path(const std::filesystem::path& project_root,
                                                   const std::filesystem::path& folder,
                                                   const std::string& game_id);
