#include <fstream>
#include <vector>

#include "settings/folders.h"
#include "settings/settings_files.h"
#include "support/replace_file.h"

namespace TessaruneV4 {

namespace {

constexpr char BLANKS[] = " \t";

std::string without_indent(const std::string& line) {
    const size_t begin = line.find_first_not_of(BLANKS);
    return begin == std::string::npos ? "" : line.substr(begin);
}

bool is_table_header(const std::string& line, const char* name) {
    const std::string text = without_indent(line);
    const size_t end = text.find(']');
    return text.starts_with('[') && end != std::string::npos && text.substr(1, end - 1) == name;
}

bool assigns(const std::string& line, const std::string& key) {
    const std::string text = without_indent(line);
    const size_t next = text.find_first_not_of(BLANKS, key.size());
    return text.starts_with(key) && next != std::string::npos && text[next] == '=';
}

}  // namespace

bool upsert_game_toml_controller_bool(const std::filesystem::path& game_toml,
                                      const std::string& key, bool value) {
    if (key.empty()) {
        return false;
    }
    std::ifstream file(game_toml, std::ios::binary);
    if (!file && path_exists(game_toml)) {
        return false;  // unreadable is not empty: writing now would lose the game's configuration
    }
    std::vector<std::string> lines;
    bool ends_in_newline = false;
    for (std::string line; std::getline(file, line);) {
        ends_in_newline = !file.eof();
        if (line.ends_with('\r')) {
            line.pop_back();
        }
        lines.push_back(std::move(line));
    }
    const std::string assignment = key + (value ? " = true" : " = false");

    size_t header = 0;
    while (header < lines.size() && !is_table_header(lines[header], "controller")) {
        ++header;
    }
    if (header == lines.size()) {
        lines.insert(lines.end(), {"", "[controller]", assignment});
        ends_in_newline = true;
    } else {
        size_t insert_at = header + 1;  // behind the table's last line that says something
        size_t line = header + 1;
        for (; line < lines.size() && !without_indent(lines[line]).starts_with('['); ++line) {
            if (assigns(lines[line], key)) {
                break;
            }
            insert_at = without_indent(lines[line]).empty() ? insert_at : line + 1;
        }
        if (line < lines.size() && assigns(lines[line], key)) {
            lines[line] = assignment;
        } else {
            lines.insert(lines.begin() + long(insert_at), assignment);
        }
    }

    std::string text;
    for (const std::string& line : lines) {
        text += line + '\n';
    }
    if (!ends_in_newline) {
        text.pop_back();
    }
    return replace_file(game_toml, text);
}

}  // namespace TessaruneV4
