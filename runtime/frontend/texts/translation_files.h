// Translations of a game's own texts, from the TOML files of one folder. Messages are known by the
// bytes that the game has for them, in Shift-JIS.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// What ends a message in the game's memory.
enum MessageEnd : uint32_t { END_NONE, END_NUL, END_FFFF };

struct Translation {
    std::string text;  // UTF-8
    MessageEnd end = END_NUL;
};

// A message that is also replaced where it lies in RAM.
struct MessageInRam {
    uint32_t address;
    std::vector<uint8_t> source;
    Translation translation;
    bool done = false;
};

// Characters of 16 bits in a place of fixed size.
struct GlyphLabel {
    uint32_t address, width;  // bytes
    std::vector<uint8_t> source;
    std::string text;
    bool done = false;
};

// A text that the game keeps as a picture.
struct PictureOfText {
    int x, y, width, height;  // in VRAM
    std::vector<uint16_t> source, replacement;
    uint64_t applied = 0;
};

// A full-width space that becomes the end of a message.
struct MessageSeparator {
    uint32_t address;
    bool done = false;
};

struct TranslationTables {
    std::unordered_map<uint64_t, Translation> messages;  // by message_hash()
    std::vector<MessageInRam> in_ram;
    std::vector<GlyphLabel> labels;
    std::vector<PictureOfText> pictures;
    std::vector<MessageSeparator> separators;
    size_t entries = 0, files = 0;

    bool empty() const {
        return messages.empty() && in_ram.empty() && labels.empty() && pictures.empty() &&
               separators.empty();
    }
};

// With these languages the game keeps its own texts.
bool is_games_own_language(std::string_view language);

// A broken file, or a broken entry of one, costs no other entries.
TranslationTables read_translations(const std::filesystem::path& folder,
                                    const std::string& language);

uint64_t message_hash(std::span<const uint8_t> bytes);

// Empty when anything but digits is in it. A digit that is left over at the end does not count.
std::vector<uint8_t> hex_to_bytes(std::string_view text);
