// Strings and numbers in text, for games that leave them to the kernel. Null strings count as
// empty, as programs on the console expect.
#include "kernel.h"

int length(const char* text) {
    int size = 0;
    while (text && text[size]) {
        size++;
    }
    return size;
}

int compare(const char* a, const char* b) {
    return compare_start(a, b, 0x7FFFFFFF);
}

int compare_start(const char* a, const char* b, int size) {
    if (!a || !b) {
        return a == b ? 0 : a ? 1 : -1;
    }
    for (; size > 0; size--, a++, b++) {
        if (*a != *b || !*a) {
            return (uint8_t)*a - (uint8_t)*b;
        }
    }
    return 0;
}

char* copy(char* to, const char* from) {
    if (!to || !from) {
        return 0;
    }
    char* end = to;
    while ((*end++ = *from++)) {
    }
    return to;
}

char* copy_start(char* to, const char* from, int size) {
    if (!to || !from) {
        return 0;
    }
    for (int i = 0; i < size; i++) {
        to[i] = *from;
        from += *from != 0;
    }
    return to;
}

char* append(char* to, const char* from) {
    return to && copy(to + length(to), from) ? to : 0;
}

char* append_start(char* to, const char* from, int size) {
    if (!to || !from) {
        return 0;
    }
    char* end = to + length(to);
    while (size-- > 0 && *from) {
        *end++ = *from++;
    }
    *end = 0;
    return to;
}

char* find_character(const char* text, int character) {
    for (; text; text++) {
        if (*text == (char)character) {
            return (char*)text;
        }
        if (!*text) {
            break;
        }
    }
    return 0;
}

char* find_last_character(const char* text, int character) {
    for (int i = length(text); text && i >= 0; i--) {
        if (text[i] == (char)character) {
            return (char*)text + i;
        }
    }
    return 0;
}

// The number of leading characters that are in the set, or are not.
static int span(const char* text, const char* characters, bool in_set) {
    int size = 0;
    while (text && text[size] && (find_character(characters, text[size]) != 0) == in_set) {
        size++;
    }
    return size;
}

int span_of(const char* text, const char* characters) {
    return span(text, characters, true);
}

int span_without(const char* text, const char* characters) {
    return span(text, characters, false);
}

char* find_any(const char* text, const char* characters) {
    const int at = span_without(text, characters);
    return text && text[at] ? (char*)text + at : 0;
}

char* next_token(char* text, const char* separators) {
    static char* rest;
    if (text) {
        rest = text;
    }
    if (!rest) {
        return 0;
    }
    char* token = rest + span_of(rest, separators);
    char* end = token + span_without(token, separators);
    rest = *end ? end + 1 : 0;
    *end = 0;
    return *token ? token : 0;
}

char* find_text(const char* text, const char* part) {
    for (; text && part && *text; text++) {
        if (compare_start(text, part, length(part)) == 0) {
            return (char*)text;
        }
    }
    return 0;
}

int to_upper(int character) {
    return character >= 'a' && character <= 'z' ? character - 32 : character;
}

int to_lower(int character) {
    return character >= 'A' && character <= 'Z' ? character + 32 : character;
}

bool same_letters(const char* a, const char* b, int size) {
    while (size > 0 && to_upper(a[size - 1]) == to_upper(b[size - 1])) {
        size--;
    }
    return size == 0;
}

int to_digit(int character) {
    if (character >= '0' && character <= '9') {
        return character - '0';
    }
    const int letter = to_lower(character);
    return letter >= 'a' && letter <= 'z' ? letter - 'a' + 10 : 0x0098967F;
}

unsigned long parse_unsigned(const char* text, char** end, int base) {
    unsigned long value = 0;
    if (text) {
        text += span_of(text, " \t\n\v\f\r");
        const bool negative = *text == '-';
        text += *text == '-' || *text == '+';
        const bool prefix = text[0] == '0' && to_lower(text[1]) == 'x';
        if (prefix && (base == 0 || base == 16)) {
            text += 2;
            base = 16;
        } else if (base == 0) {
            base = *text == '0' ? 8 : 10;
        }
        for (int digit; (digit = to_digit(*text)) < base; text++) {
            value = value * base + digit;
        }
        value = negative ? -value : value;
    }
    if (end) {
        *end = (char*)text;
    }
    return value;
}

long parse_signed(const char* text, char** end, int base) {
    return parse_unsigned(text, end, base);
}

int parse_decimal(const char* text) {
    return parse_signed(text, 0, 10);
}

char* parse_number(const char* text, long* result) {
    char* end;
    *result = parse_signed(text, &end, 0);
    return end;
}
