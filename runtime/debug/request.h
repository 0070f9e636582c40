// What a request to the debug server asks for: one line of JSON, read by looking for the quoted
// key. The first place where it stands counts, wherever that is. Numbers may stand in quotes, and
// addresses in quotes are hexadecimal with or without 0x; a bare number is always what it says.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

// Nothing when the key is missing. Escapes are not decoded, and at most `most` characters are
// taken. A bare number of decimal digits becomes its hexadecimal text: 16 is "0x10".
std::optional<std::string> json_get_str(const char* request, const char* key, size_t most);

// Decimal, 0x... or 0...; the fallback when the key is missing or its value is no number.
int json_get_int(const char* request, const char* key, int fallback);

// Nothing when the key is missing; a text without a number is 0.
std::optional<uint64_t> json_get_u64(const char* request, const char* key);
std::optional<uint32_t> json_get_hex(const char* request, const char* key);

// The same within bounds.
int json_get_count(const char* request, const char* key, int fallback, int least, int most);

// For settings: what the caller should take over. A flag is 0 or 1 and nothing else; a switch is
// off at 0 and on above.
std::optional<bool> json_get_flag(const char* request, const char* key);
std::optional<bool> json_get_switch(const char* request, const char* key);

// Frames from "frame_lo" to "frame_hi"; a bound that is missing or negative does not count.
struct FrameWindow {
    int64_t first, last;

    bool holds(uint64_t frame) const {
        return (first < 0 || int64_t(frame) >= first) && (last < 0 || int64_t(frame) <= last);
    }
    template <typename Record>
    bool operator()(const Record& record) const {
        return holds(record.frame);
    }
};
FrameWindow json_get_frames(const char* request);
