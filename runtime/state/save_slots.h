// Twelve save slots. A request only queues the work; the interrupt check polls until the guest
// stands where it can be entered again, and the work is done there. Slots count from 0 to 11.
// Emulation thread only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string>
#include <vector>

#include "guest/cpu_state.h"
#include "state/hooks.h"

enum { SAVE_SLOTS = 12, SAVE_THUMB_WIDTH = 128, SAVE_THUMB_HEIGHT = 96 };

// Where the game waits while the program starts again. No menu shows it.
enum { RESTART_SLOT = SAVE_SLOTS };

struct SavestateStatus {
    uint32_t generation;  // counts finished operations
    int32_t pending;
    int32_t last_ok;
    int32_t last_operation;  // 0: save, 1: load
    int32_t last_slot;
};

// ---- Session ----

// States live in `root`/`bios_token` and fit only the same BIOS (its word sum) and the same game
// (its start address). `openbios_word` is the word sum of the built-in BIOS.
void savestate_configure(const char* root, uint32_t bios_word, uint32_t game_entry,
                         const char* bios_token, uint32_t openbios_word);

// Keeps the states of each set of mods apart. `hash` is 64 lower-case hexadecimal digits, or null
// for no mods; anything else blocks saving and returns false. States that are still named after
// one of `former` belong to this set, too; of two for one slot, the later one's counts.
bool savestate_set_content_scope(const char* hash, const std::vector<std::string>& former = {});

// Blocking cancels what is queued.
void savestate_set_title_blocked(bool blocked);
bool savestate_title_blocked(void);

// ---- Requests ----

// False when refused; the player has then been told why.
bool savestate_request_save(int slot);
bool savestate_request_load(int slot);

// A netplay session keeps its players together itself and asks without being refused. A state that
// came over the network is copied.
bool savestate_request_save_protocol(int slot);
bool savestate_request_load_protocol(int slot);
bool savestate_request_load_blob_protocol(const void* state, size_t size);

// Keeps the moment in RESTART_SLOT; the program that follows asks for it once.
bool savestate_request_save_for_restart(void);
bool savestate_request_load_after_restart(void);

// Once a frame: what the game lets nobody do, since it never comes out of an interrupt handler for
// example, fails after a while.
void savestate_note_frame(void);

bool savestate_pending(void);

// Whether this happened since the last question.
bool savestate_take_save_failed(void);
bool savestate_take_load_failed(void);
bool savestate_take_load_completed(void);
uint32_t savestate_last_save_pc(void);  // where the last state goes on; 0 after a failure

// Why the operation that finished last failed, in words for the player; "" when it did not.
const char* savestate_problem(void);

void savestate_get_status(SavestateStatus* status);

// The status as JSON members without braces. Returns their length.
int savestate_status_json(char* text, size_t size);

// ---- Slots ----

bool savestate_slot_exists(int slot);
bool savestate_slot_mtime(int slot, time_t* seconds);

// Fills 128 x 96 pixels, 0xAARRGGBB. False when the slot has no picture or the size is another.
bool savestate_read_thumb(int slot, uint32_t* pixels, int width, int height);

// The whole state, as a block that the caller frees, and back again.
bool savestate_read_slot(int slot, uint8_t** state, size_t* size);
bool savestate_write_slot(int slot, const void* state, size_t size);

// Whether the slot's state fits this session; `reasons` tells why not.
bool savestate_slot_compatible(int slot, char* reasons, size_t size);
