#include "routines.h"

static uint32_t next_random(uint32_t* state) {
    *state ^= *state << 13;
    *state ^= *state >> 17;
    *state ^= *state << 5;
    return *state;
}

enum { SORTED = 1024 };

static void sift_down(uint32_t* heap, uint32_t root, uint32_t size) {
    for (uint32_t child; (child = 2 * root + 1) < size; root = child) {
        if (child + 1 < size && heap[child] < heap[child + 1]) {
            child++;
        }
        if (heap[root] >= heap[child]) {
            return;
        }
        const uint32_t value = heap[root];
        heap[root] = heap[child];
        heap[child] = value;
    }
}

uint32_t bench_sort(uint32_t rounds) {
    static uint32_t values[SORTED];
    uint32_t state = 0x12345678, sum = 0;
    while (rounds--) {
        for (uint32_t i = 0; i < SORTED; i++) {
            values[i] = next_random(&state);
        }
        for (uint32_t i = SORTED / 2; i-- > 0;) {
            sift_down(values, i, SORTED);
        }
        for (uint32_t size = SORTED - 1; size > 0; size--) {
            const uint32_t largest = values[0];
            values[0] = values[size];
            values[size] = largest;
            sift_down(values, 0, size);
        }
        for (uint32_t i = 0; i < SORTED; i++) {
            sum = sum * 31 + values[i];
        }
    }
    return sum;
}

uint32_t bench_crc(uint32_t rounds) {
    static uint32_t table[256];
    static uint8_t data[4096];
    uint32_t state = 0x9E3779B9, crc = 0xFFFFFFFF;
    for (uint32_t i = 0; i < 256; i++) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; bit++) {
            value = value & 1 ? value >> 1 ^ 0xEDB88320 : value >> 1;
        }
        table[i] = value;
    }
    for (uint32_t i = 0; i < sizeof data; i++) {
        data[i] = (uint8_t)next_random(&state);
    }
    while (rounds--) {
        for (uint32_t i = 0; i < sizeof data; i++) {
            crc = table[(crc ^ data[i]) & 0xFF] ^ crc >> 8;
        }
    }
    return ~crc;
}

enum { SIDE = 24 };

uint32_t bench_matrix(uint32_t rounds) {
    static int32_t a[SIDE][SIDE], b[SIDE][SIDE], product[SIDE][SIDE];
    uint32_t state = 0xCAFEF00D;
    for (int i = 0; i < SIDE; i++) {
        for (int k = 0; k < SIDE; k++) {
            a[i][k] = (int32_t)next_random(&state) >> 16;
            b[i][k] = (int32_t)next_random(&state) >> 16;
        }
    }
    uint32_t sum = 0;
    while (rounds--) {
        for (int i = 0; i < SIDE; i++) {
            for (int k = 0; k < SIDE; k++) {
                int32_t cell = 0;
                for (int n = 0; n < SIDE; n++) {
                    cell += a[i][n] * b[n][k];
                }
                product[i][k] = cell;
                sum = sum * 17 + (uint32_t)cell;
            }
        }
        a[rounds % SIDE][0] = product[0][rounds % SIDE] >> 8;
    }
    return sum;
}

uint32_t bench_search(uint32_t rounds) {
    static char text[4096];
    static const char word[] = "tinplate";
    uint32_t state = 0xB16B00B5, found = 0;
    for (uint32_t i = 0; i < sizeof text - 1; i++) {
        text[i] = "tinplae "[next_random(&state) >> 29];
    }
    for (uint32_t at = 300; at < sizeof text - sizeof word; at += 700) {
        for (uint32_t i = 0; i < sizeof word - 1; i++) {
            text[at + i] = word[i];
        }
    }
    while (rounds--) {
        for (const char* start = text; *start; start++) {
            const char *t = start, *w = word;
            while (*w && *t == *w) {
                t++;
                w++;
            }
            if (*w == 0) {
                found = found * 33 + (uint32_t)(start - text);
            }
        }
    }
    return found;
}

uint32_t bench_loop(uint32_t rounds) {
    uint32_t value = 1;
    while (rounds--) {
        value = value * 2 + (value >> 31);
        __asm__ volatile("" : "+r"(value));  // so that the loop stays one
    }
    return value;
}
