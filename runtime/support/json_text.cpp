#include "support/json_text.h"

#include <cstdarg>
#include <cstring>

#include "support/utf8.h"

size_t json_escape_next(std::string_view* text, char escaped[JSON_ESCAPED_CHARACTER]) {
    // Characters that have a short escape sequence, and what follows the backslash in it.
    static constexpr std::string_view SHORT = "\"\\\n\r\t", LETTERS = "\"\\nrt";
    const uint8_t c = uint8_t((*text)[0]);
    std::string_view piece;
    size_t taken = 1;
    if (const size_t index = SHORT.find(char(c)); index != SHORT.npos) {
        escaped[0] = '\\';
        escaped[1] = LETTERS[index];
        piece = {escaped, 2};
    } else if (c < 0x20 || c == 0x7F) {
        static constexpr char DIGITS[] = "0123456789abcdef";
        std::memcpy(escaped, "\\u00", 4);
        escaped[4] = DIGITS[c >> 4];
        escaped[5] = DIGITS[c & 15];
        piece = {escaped, 6};
    } else {
        const Utf8Character next = utf8_decode(*text);
        taken = next.length;
        piece = next.is_broken() ? "\xEF\xBF\xBD" : text->substr(0, taken);  // U+FFFD
    }
    std::memmove(escaped, piece.data(), piece.size());
    text->remove_prefix(taken);
    return piece.size();
}

std::string json_escaped(std::string_view text) {
    std::string escaped;
    escaped.reserve(text.size());
    while (!text.empty()) {
        char character[JSON_ESCAPED_CHARACTER];
        escaped.append(character, json_escape_next(&text, character));
    }
    return escaped;
}

JsonBuffer::JsonBuffer(char* buffer, size_t size) : buffer_(buffer), size_(size) {
    if (size != 0) {
        buffer[0] = '\0';
    } else {
        full_ = true;
    }
}

bool JsonBuffer::text(std::string_view piece) {
    if (full_ || piece.size() >= size_ - length_) {
        full_ = true;
        return false;
    }
    std::memcpy(buffer_ + length_, piece.data(), piece.size());
    length_ += piece.size();
    buffer_[length_] = '\0';
    return true;
}

bool JsonBuffer::format(const char* format, ...) {
    if (full_) {
        return false;
    }
    va_list arguments;
    va_start(arguments, format);
    const int written = std::vsnprintf(buffer_ + length_, size_ - length_, format, arguments);
    va_end(arguments);
    if (written < 0 || size_t(written) >= size_ - length_) {
        buffer_[length_] = '\0';
        full_ = true;
        return false;
    }
    length_ += size_t(written);
    return true;
}

bool JsonBuffer::quoted(std::string_view piece) {
    return text("\"" + json_escaped(piece) + "\"");
}
