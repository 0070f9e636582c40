// Reads TOML files key by key. A key that is absent gives nothing, so that the caller's default
// stays; a value of another type, or one that fails a check, throws a std::exception whose text is
// meant for the player. Only this module knows the TOML library. No shared state; any thread.
#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace TessaruneV4 {

template <typename... Values>
[[noreturn]] void config_error(fmt::format_string<Values...> text, Values&&... values) {
    throw std::runtime_error(fmt::format(text, std::forward<Values>(values)...));
}

// The text is the error of a file for which this does not hold.
template <typename... Values>
void config_check(bool holds, fmt::format_string<Values...> text, Values&&... values) {
    if (!holds) {
        config_error(text, std::forward<Values>(values)...);
    }
}

// A word of a setting and what it stands for.
struct TomlWord {
    std::string_view word;
    int value;
};

// Puts the word's code into `code`; false, and nothing changed, for any other text.
bool parse_word(std::string_view text, const std::vector<TomlWord>& words, int& code);

struct TomlDocument;

class TomlTable {
  public:
    TomlTable() = default;  // a table that is absent: it has no keys
    explicit operator bool() const { return node_ != nullptr; }
    bool has(const char* key) const;
    std::vector<std::string> keys() const;  // sorted
    // "FILE, line N" of the key, or of the table itself without one that is there.
    std::string place(const char* key = "") const;

    // Every key that this table was asked for until now, there or not: others have no reader.
    std::vector<std::string_view> asked() const;
    void leave(std::initializer_list<const char*> keys) const;  // to the file's other programs

    TomlTable table(const char* key) const;
    std::vector<TomlTable> tables(const char* key) const;        // an array of tables
    std::vector<TomlTable> tables_among(const char* key) const;  // other elements are left out

    std::optional<bool> boolean(const char* key) const;
    std::optional<int64_t> integer(const char* key) const;
    std::optional<double> number(const char* key) const;  // an integer too
    std::optional<std::string> text(const char* key) const;
    std::optional<std::vector<std::string>> texts(const char* key) const;
    std::optional<std::vector<int64_t>> integers(const char* key) const;

    // The same for keys that must be there.
    int64_t required_integer(const char* key) const;
    std::string required_text(const char* key) const;
    std::vector<int64_t> required_integers(const char* key) const;
    std::vector<TomlTable> required_tables(const char* key) const;

    bool is_true(const char* key) const;
    bool is_boolean(const char* key) const;
    bool is_text(const char* key) const;
    bool is_integer(const char* key) const;
    bool is_number(const char* key) const;
    bool is_table(const char* key) const;
    bool is_array(const char* key) const;
    bool is_array_of_tables(const char* key) const;
    size_t array_size(const char* key) const;  // 0 for anything but an array

    // config_check with the file's path before the text.
    template <typename... Values>
    void check(bool holds, fmt::format_string<Values...> text, Values&&... values) const {
        if (!holds) {
            config_error("{}: {}", path(), fmt::format(text, std::forward<Values>(values)...));
        }
    }

    // Checked values. The message is thrown with the value in its place "{}".
    std::optional<int64_t> integer(const char* key, uint64_t low, uint64_t high,
                                   const char* message) const;
    std::optional<int> word(const char* key, const std::vector<TomlWord>& words,
                            const char* message) const;

    // Hexadecimal numbers are written as strings.
    std::optional<uint32_t> hex(const char* key) const;
    std::vector<uint32_t> hex_list(const char* key) const;
    uint32_t required_hex(const char* key) const;
    std::vector<uint32_t> required_hex_list(const char* key) const;

  private:
    friend class TomlFile;
    TomlTable(const void* node, TomlDocument* document, std::string name = {})
        : node_(node), document_(document), name_(std::move(name)) {}
    std::string name_of(const char* key) const { return name_.empty() ? key : name_ + '.' + key; }
    const std::string& path() const;
    const void* find(const char* key) const;  // null: absent
    const void* require(const char* key) const;

    const void* node_ = nullptr;
    TomlDocument* document_ = nullptr;
    std::string name_;  // with those of the tables around it
};

// Owns what its tables refer to.
class TomlFile {
  public:
    // Throws "TOML syntax error in ..." for a file that is not TOML. Messages call the file `name`,
    // or by its path without one.
    explicit TomlFile(const std::filesystem::path& path, std::string name = {});

    // For a file that a player writes: what is no TOML costs its own line only, or its table where
    // the table's name is meant. `slips` gets a line for each. Throws for what is no such file.
    TomlFile(std::string text, const std::string& name, std::vector<std::string>& slips);

    TomlTable root() const;

  private:
    void parse(const std::string& text, const std::string& name);

    std::shared_ptr<TomlDocument> document_;
};

// Throws when it cannot be read, or is larger than any text of ours (16 MiB).
std::string read_text_file(const std::filesystem::path& path);

// A text between quotes as TOML wants it, whatever it holds. Bytes that are no UTF-8 are replaced.
std::string toml_quoted(std::string_view text);

// Digits in base 16, with or without 0x; what follows them is ignored.
uint64_t parse_hex(const std::string& text, const char* field);

// Puts a value that was read into its place; without one the place keeps its default.
template <typename Place, typename Value>
bool take(Place& place, const std::optional<Value>& value) {
    if (value) {
        place = Place(*value);
    }
    return value.has_value();
}

}  // namespace TessaruneV4
