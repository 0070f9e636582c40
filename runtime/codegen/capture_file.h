// Overlay code as the guest really executed it, kept in files for the compiler: whole pages of RAM,
// and the addresses in them that were executed and entered. The newest capture has a fixed name,
// and beside it every capture is kept under the hash of its content.
//
// Snapshots are taken on the emulation thread; any thread may write them.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <string>
#include <vector>

#include "core/code/code_coherence.h"

using CodePages = std::bitset<CODE_PAGE_COUNT>;

// Neighbouring pages in which code was executed.
struct CapturedRun {
    // One bit for each word of the pages.
    enum Mark { EXECUTED, ENTERED, ENTERED_KUSEG, ENTERED_KSEG0, ENTERED_KSEG1, MARKS };

    uint32_t address;            // physical
    uint32_t size;               // of the pages in bytes
    std::vector<uint8_t> bytes;  // also of the word behind them, where RAM goes on
    std::array<std::vector<uint32_t>, MARKS> marks;
};

struct CaptureSnapshot {
    std::vector<CapturedRun> runs;
    uint32_t serial = 0;  // larger: taken later

    size_t memory() const;  // that it holds, in bytes
};

// The pages in which the interpreter has executed something.
CodePages capture_executed_pages();

// Copies them. Throws bad_alloc.
CaptureSnapshot capture_snapshot_create(const CodePages& pages);

// The text of a capture file.
std::string capture_text(const CaptureSnapshot& snapshot);

// Returns the content's hash; 0: it is not safe on the disk and should be tried again. `reason`
// says in the history why it was taken.
uint64_t write_and_commit_snapshot(const CaptureSnapshot& snapshot, const char* reason);

// ---- Where they lie. Before the guest runs ----

// The newest capture's file; an empty path means "overlay_captures.json". False with a message when
// it is too long.
bool overlay_capture_set_path(const std::string& path);

// Whether a log beside that file tells when which capture was written, and the folder that keeps a
// copy for each entry (empty: none).
void overlay_capture_configure_history(bool enabled, const std::string& folder,
                                       const std::string& game_id);
