// The gamepad profiles of input/pad_profiles.h for callers that know no C++: each names the
// console's layout and the file, and gets texts into buffers of its own. A null path means
// input.ini in the working folder. Main thread, before the game.
#pragma once

#include <cstddef>

#include "input/pad_profiles.h"

enum { PAD_BIND_NOTHING = 0, PAD_BIND_BUTTON, PAD_BIND_AXIS };  // with SDL's number

// Reads the file anew. The others read it only when it is another one than the last time.
void bui_pad_binds_init(const PadLayout* layout, const char* path);

void bui_pad_binds_label(const PadLayout* layout, const char* path, const char* guid, int row,
                         char* text, size_t size);
void bui_pad_binds_set(const PadLayout* layout, const char* path, const char* guid, int row,
                       int kind, int value, int sign);
void bui_pad_binds_reset(const PadLayout* layout, const char* path, const char* guid);

// A negative dead zone keeps the one that is there; in the second, it is the layout's own.
void bui_pad_binds_remember(const PadLayout* layout, const char* path, const char* guid,
                            const char* name, int deadzone);
void bui_pad_binds_save_profile(const PadLayout* layout, const char* path, const char* guid,
                                const char* name, int named_by_player, int deadzone);
void bui_pad_binds_rename(const PadLayout* layout, const char* path, const char* guid,
                          const char* name);
void bui_pad_binds_delete(const PadLayout* layout, const char* path, const char* guid);

int bui_pad_binds_known_count(const PadLayout* layout, const char* path);
int bui_pad_binds_known_at(const PadLayout* layout, const char* path, int index, char* guid,
                           size_t guid_size, char* name, size_t name_size);  // 0: no such gamepad

void bui_pad_binds_name(const PadLayout* layout, const char* path, const char* guid, char* name,
                        size_t size);
int bui_pad_binds_name_is_custom(const PadLayout* layout, const char* path, const char* guid);
int bui_pad_binds_deadzone(const PadLayout* layout, const char* path, const char* guid);

// The file of this name beside another.
void bui_pad_binds_sibling_path(const char* path, const char* file, char* sibling, size_t size);
