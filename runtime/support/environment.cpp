#include "support/environment.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

// Returns the number that `convert` reads, if it is followed by nothing but whitespace. Otherwise,
// prints a message that says what is `accepted`.
template <typename Number, typename Convert>
std::optional<Number> read_number(const char* name, const char* accepted, Convert convert) {
    const char* text = environment_text(name);
    if (!text) {
        return std::nullopt;
    }
    char* end = nullptr;
    const Number value = Number(convert(text, &end));
    if (end == text || end[std::strspn(end, " \t\r\n")]) {
        std::fprintf(stderr, "tessarune: %s=\"%s\" ignored (must be %s)\n", name, text, accepted);
        return std::nullopt;
    }
    return value;
}

}  // namespace

const char* environment_text(const char* name) {
    const char* text = std::getenv(name);
    return text && *text ? text : nullptr;
}

std::optional<bool> environment_switch(const char* name) {
    const char* text = environment_text(name);
    return text ? std::optional(*text != '0') : std::nullopt;
}

std::optional<int> environment_integer(const char* name) {
    return read_number<int>(name, "a whole number", [](const char* text, char** end) {
        return std::clamp<long>(std::strtol(text, end, 10), INT_MIN, INT_MAX);
    });
}

std::optional<double> environment_number(const char* name) {
    return read_number<double>(name, "a number", std::strtod);
}

uint32_t environment_word(const char* name, uint32_t fallback) {
    return read_number<uint32_t>(
               name, "a number",
               [](const char* text, char** end) { return std::strtoul(text, end, 0); })
        .value_or(fallback);
}

bool EnvSwitch::read() {
    const char* text = environment_text(name_);
    const char first = text ? *text : '\0';
    const bool on = rule_ == EnvRule::OFF_UNLESS_1 ? first == '1'
                    : first == '\0'                ? rule_ == EnvRule::ON_UNLESS_0
                                                   : first != '0';
    state_ = on;
    return on;
}
