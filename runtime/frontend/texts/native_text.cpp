#include "frontend/texts/native_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <nlohmann/json.hpp>

namespace TessaruneV4 {

namespace {

using nlohmann::json;

constexpr size_t LARGEST_CATALOG = 8 << 20, LONGEST_ID = 160, MOST_GLYPHS = 32768;

bool fail(std::string& error, std::string text) {
    error = std::move(text);
    return false;
}

// What is missing, or no text, is an empty one.
std::string text_of(const json& object, const char* key) {
    const auto found = object.find(key);
    return found != object.end() && found->is_string() ? found->get<std::string>() : std::string();
}

bool is_sha256(const std::string& text) {
    return text.size() == 64 && std::all_of(text.begin(), text.end(), [](char c) {
               return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f');
           });
}

// ---- Layout ----

class Page {
  public:
    explicit Page(const NativeTextLayout& layout) : layout_(layout) {}

    uint32_t column() const { return column_; }
    bool overflows() const { return codes_.size() > MOST_GLYPHS; }

    void write(uint16_t glyph) {
        codes_.push_back(uint16_t(glyph | layout_.glyph_bits_a | layout_.glyph_bits_b));
        ++column_;
    }

    void end_line(bool ends_page = false) {
        ends_page |= ++lines_ >= layout_.page_lines;
        codes_.back() |= ends_page ? layout_.page_bits : layout_.line_bits;
        lines_ = ends_page ? 0 : lines_;
        column_ = 0;
    }

    std::vector<uint16_t> end() {
        codes_.back() |= layout_.page_bits | layout_.end_bits;
        return std::move(codes_);
    }

  private:
    const NativeTextLayout& layout_;
    std::vector<uint16_t> codes_;
    uint32_t column_ = 0, lines_ = 0;
};

bool is_break(uint32_t character) {
    return character == '\n' || character == '\f';
}

}  // namespace

bool native_text_utf8(std::string_view text, std::vector<uint32_t>& characters,
                      std::string& error) {
    characters.clear();
    error.clear();
    for (size_t i = 0; i < text.size();) {
        const auto lead = uint8_t(text[i]);
        const size_t more = lead >= 0x01 && lead <= 0x7F   ? 0
                            : lead >= 0xC2 && lead <= 0xDF ? 1
                            : lead >= 0xE0 && lead <= 0xEF ? 2
                            : lead >= 0xF0 && lead <= 0xF4 ? 3
                                                           : 4;
        if (more == 4) {
            return fail(error, "Invalid UTF-8 text");
        }
        if (i + more >= text.size()) {
            return fail(error, "Truncated UTF-8 text");
        }
        uint32_t character = more ? lead & (0x3Fu >> more) : lead;
        for (size_t k = 1; k <= more; ++k) {
            const auto next = uint8_t(text[i + k]);
            if ((next & 0xC0) != 0x80) {
                return fail(error, "Invalid UTF-8 continuation");
            }
            character = character << 6 | (next & 0x3F);
        }
        static constexpr uint32_t LEAST[] = {0, 0x80, 0x800, 0x10000};
        if (character < LEAST[more] || character > 0x10FFFF ||
            (character >= 0xD800 && character <= 0xDFFF)) {
            return fail(error, "Invalid Unicode scalar");
        }
        characters.push_back(character);
        i += more + 1;
    }
    return true;
}

bool NativeTextCatalog::load(std::string_view text, std::string_view language, std::string& error) {
    entries_.clear();
    error.clear();
    if (text.size() > LARGEST_CATALOG) {
        return fail(error, "Translation catalog exceeds 8 MiB");
    }
    json root;
    try {
        root = json::parse(text);
    } catch (const json::exception& problem) {
        return fail(error, problem.what());
    }
    const std::string own = root.is_object() ? text_of(root, "language") : "";
    const auto schema = root.is_object() ? root.value("schema", json()) : json();
    const auto entries = root.is_object() ? root.value("entries", json()) : json();
    if (own.empty() || (!language.empty() && own != language) || !schema.is_number() ||
        schema != 1 || !entries.is_array()) {
        return fail(error, "Expected native-text schema 1 and the selected language");
    }
    std::map<std::string, NativeTextEntry> read;
    for (const json& entry : entries) {
        const json& object = entry.is_object() ? entry : json::object();
        const std::string id = text_of(object, "id"), source = text_of(object, "original");
        const auto translation = object.find("translation");
        if (id.empty() || id.size() > LONGEST_ID || source.empty() || translation == object.end() ||
            !translation->is_string() || read.contains(id)) {
            return fail(error, "Invalid or duplicate translation ID: " + id);
        }
        NativeTextEntry& made = read[id] = {id, source, translation->get<std::string>(),
                                            text_of(object, "source_sha256")};
        if (!is_sha256(made.source_sha256)) {
            return fail(error, "Missing source SHA-256: " + id);
        }
        std::vector<uint32_t> characters;
        if (!native_text_utf8(made.source, characters, error) ||
            !native_text_utf8(made.translation, characters, error)) {
            return fail(error, id + ": " + error);
        }
    }
    entries_ = std::move(read);
    return true;
}

const NativeTextEntry* NativeTextCatalog::find(const std::string& id) const {
    const auto found = entries_.find(id);
    return found == entries_.end() ? nullptr : &found->second;
}

bool native_text_encode(std::string_view translation, const std::map<uint32_t, uint16_t>& glyphs,
                        const NativeTextLayout& layout, std::vector<uint16_t>& codes,
                        std::string& error) {
    codes.clear();
    error.clear();
    const uint32_t width = layout.line_width;
    if (width < 1 || width > 1024 || layout.page_lines < 1 || layout.page_lines > 128) {
        return fail(error, "Invalid native text layout");
    }
    std::vector<uint32_t> text;
    if (!native_text_utf8(translation, text, error)) {
        return false;
    }
    if (text.empty()) {
        return fail(error, "Empty translated message");
    }
    constexpr const char* TOO_WIDE = "A translated word exceeds the native line width";
    Page page(layout);
    for (size_t i = 0; i < text.size(); ++i) {
        const uint32_t character = text[i];
        if (is_break(character)) {
            if (page.column() == 0) {
                return fail(error, "Empty translated line/page");
            }
            page.end_line(character == '\f');
        } else if (character == ' ') {
            const auto word = text.begin() + long(i) + 1;
            const auto end =
                std::find_if(word, text.end(), [](uint32_t c) { return c == ' ' || is_break(c); });
            const auto length = uint32_t(end - word);
            if (length > width) {
                return fail(error, TOO_WIDE);
            }
            if (page.column() == 0) {
                continue;
            }
            if (page.column() + 1 + length > width) {
                page.end_line();
            } else {
                page.write(layout.space_glyph);
            }
        } else if (page.column() >= width) {
            return fail(error, TOO_WIDE);
        } else if (const auto glyph = glyphs.find(character); glyph != glyphs.end()) {
            page.write(glyph->second);
        } else {
            return fail(error, fmt::format("Unsupported native glyph U+{:04X}", character));
        }
        if (page.overflows()) {
            return fail(error, "Translated message exceeds native buffer limit");
        }
    }
    if (page.column() == 0) {
        return fail(error, "Translation ends with an empty line/page");
    }
    codes = page.end();
    return true;
}

}  // namespace TessaruneV4
