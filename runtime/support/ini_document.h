// A file of settings that its player may also edit: values are read and replaced where they stand,
// and everything else (comments, unknown keys, the order of lines) stays as it is, byte for byte.
// What stands before the first section is in "". Names of sections and keys match in either case,
// but for TOML. Any thread, one document each.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

enum class IniComments {
    LINES,     // a comment is a line that begins with # or ;
    ANYWHERE,  // it begins at the first # or ;, also behind a value
    TOML       // ... at the first # outside of quotes; values may go on over several lines
};

// Text items between commas, trimmed; one empty item for an empty text.
std::vector<std::string_view> ini_items(std::string_view text);

// What a file may say, for messages to its player.
struct IniSection {
    std::string_view name;               // with a dot at its end it stands for all that begin so
    std::vector<std::string_view> keys;  // none: it takes any
};
struct IniNames {
    std::vector<IniSection> sections;
    bool others = false;  // the file also belongs to somebody else: only slips of the pen count
    // Why a value can't be used, for behind the place; empty when it can.
    std::function<std::string(std::string_view section, std::string_view key,
                              std::string_view value)>
        fault = {};
};

class IniDocument {
  public:
    explicit IniDocument(IniComments comments, std::string_view text = {});

    enum class Load { READ, MISSING, UNREADABLE };
    Load load(const std::filesystem::path& path);

    // Writes the file unless it says the same already. False when it could not be replaced; it is
    // then untouched, and `error` (may be null) tells the reason in one sentence.
    bool save(const std::filesystem::path& path, std::string* error = nullptr) const;

    // Calls for every "key = value" from top to bottom; a later one of the same name counts.
    using Entry =
        std::function<void(std::string_view section, std::string_view key, std::string_view value)>;
    void each(const Entry& entry) const;

    // Tells on standard error what the file says in vain: one line each, with its place in `path`
    // and the nearest name that is known.
    void report_faults(const std::filesystem::path& path, const IniNames& names) const;

    // Replaces the value that counts, or adds a line at the end of the section, or the section at
    // the end of the file. `width` pads the key of a new line.
    void set(std::string_view section, std::string_view key, std::string_view value,
             size_t width = 0);

    // Makes a line that was commented out active again, unless the section has an active one.
    void uncomment(std::string_view section, std::string_view key);

    void remove(std::string_view section, std::string_view key);
    void remove_section(std::string_view section);

    std::string text() const;

  private:
    struct Line {
        enum Kind { OTHER, SECTION, VALUE } kind = OTHER;
        std::string_view name;  // of the section, or the key
        std::string_view value;
    };
    Line parse(std::string_view line) const;
    std::vector<Line> parse_all() const;
    bool same_name(std::string_view a, std::string_view b) const;

    // The places of the section's lines: first after its head, and one past the last.
    struct Range {
        size_t begin, end;
    };
    std::vector<Range> ranges(std::string_view section) const;
    size_t find(std::string_view section, std::string_view key) const;  // lines_.size(): none

    IniComments comments_;
    std::vector<std::string> lines_;  // without line feeds
    bool ends_open_ = false;          // no line feed behind the last one
    std::string loaded_;              // what the file said
};
