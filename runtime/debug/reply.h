// The answer of a command: one line of JSON. Members come out in the order in which they are added;
// "id" and "ok" go before them by themselves.
//
//     reply.add({{"frame", s_frame_count}, {"pc", hex(cpu.pc)}, {"area", list({x, y})}});
//
//     ReplyList entries(reply, "entries");
//     entries.add({{"seq", 1}, {"addr", hex(address)}});
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <type_traits>

// Refers to what it was made of, which must live until the end of the statement.
struct Value {
    using Writer = void (*)(std::string& out, const Value& value);

    Writer write;
    uint64_t number = 0;
    const void* data = nullptr;
    size_t size = 0;

    Value(Writer writer, uint64_t value, const void* items, size_t count)
        : write(writer), number(value), data(items), size(count) {}

    template <typename T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>) Value(T value)
        : write(std::is_same_v<T, bool> ? write_bool
                : std::is_unsigned_v<T> ? write_unsigned
                                        : write_signed),
          number(uint64_t(value)) {}
    Value(std::string_view text) : write(write_text), data(text.data()), size(text.size()) {}
    Value(const std::string& text) : Value(std::string_view(text)) {}
    Value(const char* text) : Value(std::string_view(text ? text : "")) {}

    static void write_bool(std::string& out, const Value& value);
    static void write_unsigned(std::string& out, const Value& value);
    static void write_signed(std::string& out, const Value& value);
    static void write_text(std::string& out, const Value& value);
};

struct Member {
    const char* name;
    Value value;
};

Value hex(uint64_t number, int digits = 8);  // "0x0000BEEF"
Value fixed(double number, int decimals);
Value hex_text(const void* bytes, size_t count);  // "00ff...", for memory
Value json(std::string_view text);                // a value that is written already
Value list(std::initializer_list<Value> items);
Value object(std::initializer_list<Member> members);
Value words(const uint32_t* items, size_t count, int digits = 8);  // list of hex
Value hex_bytes(const uint8_t* items, size_t count);               // the same for bytes

template <typename T>
Value numbers(const T* items, size_t count) {
    const auto write = [](std::string& out, const Value& value) {
        out += '[';
        for (size_t i = 0; i < value.size; i++) {
            const Value item = static_cast<const T*>(value.data)[i];
            out += i ? "," : "";
            item.write(out, item);
        }
        out += ']';
    };
    return {write, 0, items, count};
}

template <typename T, size_t Count>
Value numbers(const T (&items)[Count]) {
    return numbers(items, Count);
}

// What a subsystem writes into a buffer of its caller's: `write(text, size)`.
template <typename Size = int, typename Write>
std::string text_from(size_t size, const Write& write) {
    std::string text(size, '\0');
    write(text.data(), Size(size));
    text.resize(text.find('\0') == std::string::npos ? 0 : text.find('\0'));
    return text;
}

class Reply {
  public:
    void add(std::initializer_list<Member> members);
    void splice(std::string_view members);  // as another subsystem wrote them, without braces

    // The command did not do what it was asked for. Members added so far are forgotten.
    void fail(std::string_view error, const char* key = "error");
    void set_ok(bool ok) { ok_ = ok; }  // the same without an error text

    void stay_silent() { silent_ = true; }

    size_t length() const { return members_.size(); }
    std::string as_object() const;  // the members alone, for an object inside another reply
    std::string take_line(int id);

  private:
    friend class ReplyList;
    bool ok_ = true, silent_ = false;
    std::string members_;  // each with a comma before it
};

// A list under way; it ends with its scope. Entries that would make the reply longer than clients
// take are left out.
class ReplyList {
  public:
    ReplyList(Reply& reply, const char* name);
    ~ReplyList();
    ReplyList(const ReplyList&) = delete;

    bool add(std::initializer_list<Member> members) { return add(object(members)); }
    bool add(const Value& value);
    uint32_t count() const { return count_; }

    // Ends the list here, with its length as the next member.
    void end(const char* length_name);

  private:
    std::string& out_;
    uint32_t count_ = 0;
    bool ended_ = false;
};

inline constexpr size_t LONGEST_REPLY = 64 << 20;
