// JSON by hand into fixed buffers or files, as every report of this program writes it. The escaping
// keeps a document parseable whatever bytes a text holds.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

// The text as it stands between two quotes: quotes, backslashes and control characters escaped,
// bytes that are not valid UTF-8 replaced by U+FFFD.
std::string json_escaped(std::string_view text);

// The same for the first character of a text that is not empty, which is taken from it. Signal
// handlers may call this one.
constexpr size_t JSON_ESCAPED_CHARACTER = 6;
size_t json_escape_next(std::string_view* text, char escaped[JSON_ESCAPED_CHARACTER]);

// Appends to a caller's buffer without ever passing its end. A piece is taken whole or not at all,
// and after the first one that did not fit nothing more is taken, so the text never ends in the
// middle of an escape. The buffer always ends in a NUL.
class JsonBuffer {
  public:
    JsonBuffer(char* buffer, size_t size);

    bool text(std::string_view piece);                                           // as it stands
    bool format(const char* format, ...) __attribute__((format(printf, 2, 3)));  // printf
    bool quoted(std::string_view text);                                          // "escaped"

    size_t length() const { return length_; }
    bool complete() const { return !full_; }

  private:
    char* buffer_;
    size_t size_;
    size_t length_ = 0;
    bool full_ = false;
};
