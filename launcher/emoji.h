// Emoji in UTF-8 text: where they are, and small colour pictures of them. Flags come from a sheet
// of the launcher's own, everything else from the system's colour font, which is opened when the
// first emoji is drawn. Window thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "support/utf8.h"

struct EmojiImage {
    int width = 0, height = 0;
    std::vector<uint8_t> rgba;  // not premultiplied, rows from the top

    explicit operator bool() const { return !rgba.empty(); }
};

// The first emoji that begins at `from` or later. Skin tones, flags, keycaps and what joiners bind
// together belong to one.
struct EmojiPlace {
    size_t start, length;
};
std::optional<EmojiPlace> brannic_emoji_scan(std::string_view text, size_t from);

// No picture when neither the sheet nor the font has it.
EmojiImage brannic_emoji_render(std::string_view emoji, int height);

bool brannic_emoji_backend_available();    // the system has a colour font
const char* brannic_emoji_backend_name();  // "none" without one

// ---- The sheet of flags: 26 by 26 cells, the row by the first letter, the column by the second.
// Empty cells are flags that it lacks ----

// Replaces the sheet. False for a picture of another shape; the old one then stays.
bool brannic_emoji_flags_load(const std::filesystem::path& path);
bool brannic_emoji_flags_available();

// The two capital letters of a country, when the emoji is its flag.
std::string brannic_emoji_flags_code(std::string_view emoji);
bool brannic_emoji_flags_has(std::string_view country);  // letters of either case
EmojiImage brannic_emoji_flags_render(std::string_view country, int height);
