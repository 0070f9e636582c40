#include "routines.h"

static uint32_t next_random(uint32_t* state) {
    *state = *state * 1664525u + 1013904223u;
    return *state;
}

static uint32_t mix(uint32_t digest, uint32_t value) {
    return (digest << 5 | digest >> 27) ^ value;
}

uint32_t sort_words(uint32_t count) {
    static uint32_t words[4096];
    uint32_t seed = 1;
    for (uint32_t i = 0; i < count; i++) {
        words[i] = next_random(&seed);
    }
    uint32_t begin = count / 2;
    uint32_t end = count;
    while (end > 1) {
        if (begin > 0) {
            begin--;
        } else {
            end--;
            uint32_t last = words[end];
            words[end] = words[0];
            words[0] = last;
        }
        uint32_t root = begin;
        for (uint32_t child; (child = 2 * root + 1) < end; root = child) {
            if (child + 1 < end && words[child] < words[child + 1]) {
                child++;
            }
            if (words[root] >= words[child]) {
                break;
            }
            uint32_t smaller = words[root];
            words[root] = words[child];
            words[child] = smaller;
        }
    }
    uint32_t digest = 0;
    for (uint32_t i = 0; i < count; i++) {
        digest = mix(digest, words[i]);
    }
    return digest;
}

uint32_t crc_of_bytes(uint32_t count) {
    static uint32_t table[256];
    static uint8_t bytes[16384];
    for (uint32_t i = 0; i < 256; i++) {
        uint32_t crc = i;
        for (int bit = 0; bit < 8; bit++) {
            crc = crc & 1 ? crc >> 1 ^ 0xEDB88320u : crc >> 1;
        }
        table[i] = crc;
    }
    uint32_t seed = 2;
    for (uint32_t i = 0; i < count; i++) {
        bytes[i] = (uint8_t)(next_random(&seed) >> 24);
    }
    uint32_t crc = 0xFFFFFFFFu;
    for (uint32_t i = 0; i < count; i++) {
        crc = crc >> 8 ^ table[(crc ^ bytes[i]) & 0xFF];
    }
    return ~crc;
}

uint32_t multiply_matrices(uint32_t size) {
    static int32_t a[32][32], b[32][32];
    uint32_t seed = 3;
    for (uint32_t i = 0; i < size; i++) {
        for (uint32_t j = 0; j < size; j++) {
            a[i][j] = (int16_t)(next_random(&seed) >> 16);
            b[i][j] = (int16_t)(next_random(&seed) >> 16);
        }
    }
    uint32_t digest = 0;
    for (uint32_t i = 0; i < size; i++) {
        for (uint32_t j = 0; j < size; j++) {
            int32_t sum = 0;
            for (uint32_t k = 0; k < size; k++) {
                sum += a[i][k] * b[k][j] >> 12;
            }
            digest = mix(digest, (uint32_t)sum);
        }
    }
    return digest;
}

uint32_t search_text(uint32_t length) {
    static char text[16384];
    uint32_t seed = 4;
    for (uint32_t i = 0; i < length; i++) {
        text[i] = (char)('a' + (next_random(&seed) >> 24) % 3);
    }
    static const char pattern[] = "abcab";
    uint32_t digest = 0;
    for (uint32_t i = 0; i + 5 <= length; i++) {
        uint32_t j = 0;
        while (j < 5 && text[i + j] == pattern[j]) {
            j++;
        }
        if (j == 5) {
            digest = mix(digest, i);
        }
    }
    return digest;
}
