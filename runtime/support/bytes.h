// Little-endian bytes in memory, with bounds. `SnapshotCursor` is what devices write and read their
// save-state sections with: one pass without a buffer learns the size, a second one fills it.
#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

// Memory of the host is little-endian on every machine that this program runs on.
template <typename T>
inline T load_le(const void* from) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <typename T>
inline void store_le(void* to, T value) {
    static_assert(std::is_trivially_copyable_v<T>);
    std::memcpy(to, &value, sizeof value);
}

// Writer: counts every byte; stores only while a buffer is attached. Reader: fails at the end.
// After the first failure every further call fails too, so checking `good()` once at the end is
// enough.
class SnapshotCursor {
  public:
    static SnapshotCursor counting() { return SnapshotCursor(nullptr, nullptr, true); }
    static SnapshotCursor writing(void* buffer, size_t size) {
        uint8_t* begin = static_cast<uint8_t*>(buffer);
        return SnapshotCursor(begin, begin + size, true);
    }
    static SnapshotCursor reading(const void* buffer, size_t size) {
        uint8_t* begin = const_cast<uint8_t*>(static_cast<const uint8_t*>(buffer));
        return SnapshotCursor(begin, begin + size, false);
    }

    // Writes the value, or replaces it by the next one from the buffer: one list of fields serves
    // for size, writing and reading.
    template <typename T>
    bool field(T& value) {
        static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
        return bytes(&value, sizeof value);
    }

    bool bytes(void* data, size_t size) {
        return writes_ ? put_bytes(data, size) : get_bytes(data, size);
    }

    template <typename T>
    bool put(T value) {
        return put_bytes(&value, sizeof value);
    }

    bool put_bytes(const void* data, size_t size) {
        count_ += size;
        if (!position_) {
            return good_;
        }
        if (!good_ || size > size_t(end_ - position_)) {
            return good_ = false;
        }
        std::memcpy(position_, data, size);
        position_ += size;
        return true;
    }

    template <typename T>
    bool get(T& value) {
        return get_bytes(&value, sizeof value);
    }

    bool get_bytes(void* data, size_t size) {
        if (!good_ || size > size_t(end_ - position_)) {
            return good_ = false;
        }
        std::memcpy(data, position_, size);
        position_ += size;
        return true;
    }

    bool good() const { return good_; }
    bool writes() const { return writes_; }
    size_t count() const { return count_; }  // bytes written or counted so far
    size_t remaining() const { return size_t(end_ - position_); }  // bytes left in the buffer

  private:
    SnapshotCursor(uint8_t* begin, uint8_t* end, bool writes)
        : position_(begin), end_(end), writes_(writes) {}

    uint8_t* position_;
    uint8_t* end_;
    size_t count_ = 0;
    bool writes_;
    bool good_ = true;
};
