// Four ordinary routines whose results say whether guest code computes right, and whose time says
// how fast it runs. Each works on data that it makes itself and returns a digest.
#pragma once

#include <stdint.h>

uint32_t sort_words(uint32_t count);        // heap sort of at most 4096 words
uint32_t crc_of_bytes(uint32_t count);      // CRC-32 over at most 16384 bytes
uint32_t multiply_matrices(uint32_t size);  // at most 32 by 32
uint32_t search_text(uint32_t length);      // in at most 16384 characters
