// Storage that is written from end to end and long forgotten by the caches when its turn comes
// again, as the rings of recorders are. On virtual machines finding its small pages would take
// longer than the writing.
#pragma once

#include <sys/mman.h>

#include <cstddef>

inline constexpr size_t LARGE_PAGE = size_t(2) << 20;

// For static storage with alignas(LARGE_PAGE), before it is first written. Only a wish.
template <typename Storage>
void keep_in_large_pages(Storage& storage) {
    madvise(&storage, sizeof storage, MADV_HUGEPAGE);
}
