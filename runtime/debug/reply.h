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

#include "support/json_values.h"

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

    // What a ring keeps from record `first` on, as far as `wanted` agrees.
    template <typename Ring, typename Wanted>
    void add_records(const Ring& ring, uint64_t first, const Wanted& wanted) {
        for (uint64_t number = first; number < ring.total(); number++) {
            if (wanted(ring[number])) {
                add(fields_of(ring[number], number));
            }
        }
    }
    template <typename Ring>
    void add_records(const Ring& ring, uint64_t first) {
        add_records(ring, first, [](const auto&) { return true; });
    }

    // The newest `most` ones, the newest first.
    template <typename Ring, typename Wanted>
    void add_newest_first(const Ring& ring, uint32_t most, const Wanted& wanted) {
        for (uint64_t number = ring.total(); number-- > ring.oldest() && count_ < most;) {
            if (wanted(ring[number])) {
                add(fields_of(ring[number], number));
            }
        }
    }

    uint32_t count() const { return count_; }

    // Ends the list here, with its length as the next member.
    void end(const char* length_name);

  private:
    std::string& out_;
    uint32_t count_ = 0;
    bool ended_ = false;
};

inline constexpr size_t LONGEST_REPLY = 64 << 20;
