// Storage that is written from end to end and long forgotten by the caches when its turn comes
// again, as the rings of recorders are. On virtual machines finding its small pages would take
// longer than the writing.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>

inline constexpr size_t LARGE_PAGE = size_t(2) << 20;

// Zeroed storage that takes memory only where it is written. It stays for good; null: no room.
inline void* reserve_in_large_pages(size_t bytes) {
    void* pages = mmap(nullptr, bytes + LARGE_PAGE, PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (pages == MAP_FAILED) {
        return nullptr;
    }
    const uintptr_t aligned = (uintptr_t(pages) + LARGE_PAGE - 1) & ~(LARGE_PAGE - 1);
    pages = reinterpret_cast<void*>(aligned);
    madvise(pages, bytes, MADV_HUGEPAGE);
    return pages;
}

// For static storage with alignas(LARGE_PAGE), before it is first written. Only a wish.
template <typename Storage>
void keep_in_large_pages(Storage& storage) {
    madvise(&storage, sizeof storage, MADV_HUGEPAGE);
}
