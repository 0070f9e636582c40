#include "launcher/screens/cover_art.h"

#include <algorithm>
#include <utility>

#include "support/ascii.h"

namespace fs = std::filesystem;

namespace launcher_artwork {

namespace {

constexpr size_t LONGEST_SERIAL = 64;
constexpr uintmax_t LARGEST_FILE = 32u << 20;

bool safe(std::string_view serial) {
    return !serial.empty() && serial.size() <= LONGEST_SERIAL && serial[0] != '.' &&
           std::ranges::all_of(serial, [](char c) {
               return ascii_is_letter(c) || ascii_is_digit(c) || c == '-' || c == '.' || c == '_';
           });
}

bool is_picture(const fs::directory_entry& entry) {
    std::error_code error;
    if (entry.is_symlink(error) || error || !entry.is_regular_file(error) || error) {
        return false;
    }
    const std::string type = ascii_lower(entry.path().extension().string());
    const bool known = type == ".png" || type == ".jpg" || type == ".jpeg" || type == ".tga";
    return known && entry.file_size(error) <= LARGEST_FILE && !error;
}

}  // namespace

fs::path root(const fs::path& base) {
    fs::path normal = base.lexically_normal();
    if (!normal.has_filename()) {
        normal = normal.parent_path();
    }
    return normal / "artwork";
}

fs::path folder(const fs::path& root, std::string_view serial) {
    std::error_code error;
    return safe(serial) ? (fs::absolute(root, error) / serial).lexically_normal() : fs::path();
}

int rank(const fs::path& picture) {
    const std::string name = ascii_lower(picture.filename().string());
    int place = 0;
    for (const char* word : {"front", "back", "disc"}) {
        if (name.find(word) != std::string::npos) {
            return place;
        }
        place++;
    }
    return place;
}

std::vector<fs::path> scan(const fs::path& root, std::string_view serial) {
    std::vector<fs::path> pictures;
    const fs::path place = folder(root, serial);
    if (place.empty()) {
        return pictures;
    }
    std::error_code error;
    fs::directory_iterator entry(place, fs::directory_options::skip_permission_denied, error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
        if (is_picture(*entry)) {
            pictures.push_back(entry->path());
        }
    }
    std::ranges::sort(pictures, {},
                      [](const fs::path& path) { return std::pair(rank(path), path.string()); });
    return pictures;
}

}  // namespace launcher_artwork
