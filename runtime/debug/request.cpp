#include "debug/request.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

// What follows the key's closing quote and the colon; null without the key.
const char* find_value(const char* request, const char* key) {
    const std::string quoted = '"' + std::string(key) + '"';
    const char* found = std::strstr(request, quoted.c_str());
    if (!found) {
        return nullptr;
    }
    found += quoted.size();
    return found + std::strspn(found, " :");
}

bool begins_number(char c) {
    return c == '-' || (c >= '0' && c <= '9');
}

}  // namespace

std::optional<std::string> json_get_str(const char* request, const char* key, size_t most) {
    const char* value = find_value(request, key);
    if (!value) {
        return std::nullopt;
    }
    const bool quoted = *value == '"';
    value += quoted;
    std::string text(value, std::min(most, std::strcspn(value, quoted ? "\"" : " ,}")));
    if (!quoted && !text.empty() && text.find_first_not_of("0123456789") == std::string::npos) {
        char number[24];
        std::snprintf(number, sizeof number, "0x%llX", std::strtoull(text.c_str(), nullptr, 10));
        text = number;
    }
    return text;
}

int json_get_int(const char* request, const char* key, int fallback) {
    const char* value = find_value(request, key);
    value += value && *value == '"';
    return value && begins_number(*value) ? int(std::strtol(value, nullptr, 0)) : fallback;
}

std::optional<uint64_t> json_get_u64(const char* request, const char* key) {
    const auto text = json_get_str(request, key, 31);
    return text ? std::optional(uint64_t(std::strtoull(text->c_str(), nullptr, 0))) : std::nullopt;
}

std::optional<uint32_t> json_get_hex(const char* request, const char* key) {
    const auto text = json_get_str(request, key, 31);
    return text ? std::optional(uint32_t(std::strtoul(text->c_str(), nullptr, 16))) : std::nullopt;
}

int json_get_count(const char* request, const char* key, int fallback, int least, int most) {
    return std::clamp(json_get_int(request, key, fallback), least, most);
}

std::optional<bool> json_get_flag(const char* request, const char* key) {
    const int value = json_get_int(request, key, -1);
    return value == 0 || value == 1 ? std::optional(value == 1) : std::nullopt;
}

std::optional<bool> json_get_switch(const char* request, const char* key) {
    const int value = json_get_int(request, key, -1);
    return value >= 0 ? std::optional(value != 0) : std::nullopt;
}

FrameWindow json_get_frames(const char* request) {
    return {json_get_int(request, "frame_lo", -1), json_get_int(request, "frame_hi", -1)};
}
