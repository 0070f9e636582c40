#include "debug/trace_ranges.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "core/memory/address_map.h"

namespace {

constexpr char BLANKS[] = " \t\n\v\f\r";

const char* skip_blanks(const char* text) {
    return text + std::strspn(text, BLANKS);
}

bool read_number(const char*& text, uint32_t* number) {
    text = skip_blanks(text);
    char* end = nullptr;
    errno = 0;
    const unsigned long value = std::strtoul(text, &end, 0);
    if (*text == '-' || end == text || errno == ERANGE || value > UINT32_MAX) {
        return false;
    }
    text = end;
    *number = uint32_t(value);
    return true;
}

bool read_range(const char*& text, TraceRange* range) {
    if (!read_number(text, &range->start)) {
        return false;
    }
    text = skip_blanks(text);
    if (*text++ != ',' || !read_number(text, &range->end)) {
        return false;
    }
    range->start = psx_physical(range->start);
    range->end = psx_physical(range->end);
    return range->start < range->end;
}

}  // namespace

int psx_debug_parse_trace_ranges(const char* text, TraceRange* ranges, int capacity) {
    if (!text || !ranges || capacity < 0) {
        return -1;
    }
    text = skip_blanks(text);
    if (!*text) {
        return 0;
    }
    for (int count = 0;; text++) {
        TraceRange range;
        if (!read_range(text, &range)) {
            return -1;
        }
        if (count == capacity) {
            return -2;
        }
        ranges[count++] = range;
        text = skip_blanks(text);
        if (!*text) {
            return count;
        }
        if (*text != ';') {
            return -1;
        }
    }
}
