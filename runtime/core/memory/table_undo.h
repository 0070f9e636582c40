// Takes back what was written to a large table, for extra render passes, which leave no trace: an
// entry is kept before it changes for the first time. While nothing is open, keeping costs a test.
// Emulation thread only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

template <typename Entry>
class TableUndo {
  public:
    // The table may be null, for one that nobody writes to.
    void begin(Entry* table, size_t entries) {
        table_ = table;
        complete_ = true;
        try {
            seen_.resize((entries + 63) / 64);
        } catch (const std::bad_alloc&) {
            complete_ = false;
        }
        open_ = true;
    }

    bool is_open() const { return open_; }
    bool is_complete() const { return complete_; }  // so far
    size_t count() const { return kept_.size(); }

    // Before the entry changes.
    void keep(const Entry* entry) {
        if (open_) [[unlikely]] {
            keep_first(entry);
        }
    }

    // False when there was no memory for some of them: the table must not be trusted.
    bool roll_back() {
        for (size_t i = kept_.size(); i > 0; --i) {
            const auto& [at, entry] = kept_[i - 1];
            table_[at] = entry;
            seen_[at / 64] = 0;
        }
        kept_.clear();
        open_ = false;
        return complete_;
    }

  private:
    struct Kept {
        size_t at;
        Entry entry;
    };

    void keep_first(const Entry* entry) {
        const size_t at = size_t(entry - table_);
        const uint64_t bit = uint64_t(1) << (at % 64);
        if (!complete_ || seen_[at / 64] & bit) {
            return;
        }
        try {
            kept_.push_back({at, *entry});
            seen_[at / 64] |= bit;
        } catch (const std::bad_alloc&) {
            complete_ = false;
        }
    }

    Entry* table_ = nullptr;
    std::vector<uint64_t> seen_;  // one bit for each entry
    std::vector<Kept> kept_;
    bool open_ = false, complete_ = true;
};
