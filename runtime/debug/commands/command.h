// The debug server's commands. Each file in this folder holds a family of them and ends in its rows
// of the table; what only one renderer can tell is in that renderer's folder. Handlers run on the
// emulation thread while the guest stands between two instructions; they may run on the small stack
// of a guest fiber, so large buffers live elsewhere.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "state/state_sections.h"
#include "support/json_values.h"

// ---- Requests ----
//
// One line of JSON, read by looking for the quoted key. The first place where it stands counts,
// wherever that is. Numbers may stand in quotes, and addresses in quotes are hexadecimal with or
// without 0x; a bare number is always what it says.

// Nothing when the key is missing. Escapes are not decoded, and at most `most` characters are
// taken. A bare number of decimal digits becomes its hexadecimal text: 16 is "0x10".
std::optional<std::string> json_get_str(const char* request, const char* key, size_t most);

// "path", of a file to write. An empty one ends the command.
std::optional<std::string> json_get_path(const char* request);

// Decimal, 0x... or 0...; the fallback when the key is missing or its value is no number.
int json_get_int(const char* request, const char* key, int fallback);

// With a decimal point or without; nothing for what is no finite number.
std::optional<float> json_get_decimal(const char* request, const char* key);

// Nothing when the key is missing; a text without a number is 0.
std::optional<uint64_t> json_get_u64(const char* request, const char* key);
std::optional<uint32_t> json_get_hex(const char* request, const char* key);
uint32_t json_need_hex(const char* request, const char* key);  // ends the command without it

// The same within bounds.
int json_get_count(const char* request, const char* key, int fallback, int least, int most);

// For settings: what the caller should take over. A flag is 0 or 1 and nothing else; a switch is
// off at 0 and on above.
std::optional<bool> json_get_flag(const char* request, const char* key);
std::optional<bool> json_get_switch(const char* request, const char* key);

// Hands on what a request has.
template <typename T, typename Take>
void if_given(const std::optional<T>& value, const Take& take) {
    if (value) {
        take(*value);
    }
}

// Frames from "frame_lo" to "frame_hi"; a bound that is missing or negative does not count.
struct FrameWindow {
    int64_t first, last;

    bool holds(uint64_t frame) const {
        return (first < 0 || int64_t(frame) >= first) && (last < 0 || int64_t(frame) <= last);
    }
    template <typename Record>
    bool operator()(const Record& record) const {
        return holds(record.frame);
    }
};
FrameWindow json_get_frames(const char* request);

// ---- Replies ----
//
// One line of JSON. Members come out in the order in which they are added; "id" and "ok" go before
// them by themselves.
//
//     reply.add({{"frame", s_frame_count}, {"pc", hex(cpu.pc)}, {"area", list({x, y})}});
//
//     ReplyList entries(reply, "entries");
//     entries.add({{"seq", 1}, {"addr", hex(address)}});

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

// Ends a handler: its command did not do what it was asked for.
struct CommandError {
    std::string error;
    const char* key;
};

// The handler goes on only when this is true, or there.
template <typename Wanted, typename Error>
void require(const Wanted& wanted, const Error& error, const char* key = "error") {
    if (!wanted) {
        throw CommandError{error, key};
    }
}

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

// ---- Commands ----

struct Command {
    const char* name;
    // The keys that it reads: numbers, or what stands behind the name. tools/ask.py lists the
    // kinds and sends what developers type as the command takes it.
    const char* arguments;
    void (*run)(const char* request, Reply& reply);
    // SECTION_..., of the device that the command shows. Asked with fields=1, it answers with all
    // that the device lists in a save state, too.
    uint32_t device = 0;
    const char* answer = "";  // when there is nothing to run
};

// For traces that this system does not keep: tools that ask for them find them empty.
constexpr Command always(const char* name, const char* arguments, const char* answer) {
    return {name, arguments, nullptr, 0, answer};
}
inline constexpr const char* NO_RECORDS = R"("total":0,"available":0,"entries":[],"emitted":0)";
inline constexpr const char* NO_ENTRIES = R"("total":0,"available":0,"entries":[])";
void answer_empty_window(const char* request, Reply& reply);  // from "seq_lo" on

using CommandFamily = std::span<const Command>;

extern const CommandFamily AUDIO_COMMANDS, CARD_COMMANDS, CDROM_COMMANDS, CODE_PROBE_COMMANDS,
    DISC_COMMANDS, FRAME_COMMANDS, FUNCTION_COMMANDS, GEOMETRY_COMMANDS, GPU_COMMANDS,
    HOST_INPUT_COMMANDS, INTERPRETER_COMMANDS, INTERRUPT_COMMANDS, MEMORY_COMMANDS,
    MEMORY_WATCH_COMMANDS, MOD_COMMANDS, OVERLAY_COMMANDS, PAD_COMMANDS, PROFILING_COMMANDS,
    RENDER_PASS_COMMANDS, RENDERER_COMMANDS, SAVE_STATE_COMMANDS, SCREENSHOT_COMMANDS,
    SERIAL_COMMANDS, THREAD_COMMANDS, VIDEO_COMMANDS, WIDESCREEN_COMMANDS;

// The first record to show when a request asks for the newest ones: as many as `key` says, `usual`
// without it.
template <typename Ring>
uint64_t first_of_newest(const char* request, const Ring& ring, int usual,
                         int most = int(Ring::CAPACITY), const char* key = "count") {
    return ring.newest_from(uint64_t(json_get_count(request, key, usual, 1, most)));
}

// All of them.
std::span<const CommandFamily> debug_commands();
const Command* find_debug_command(std::string_view name);  // null: there is none

void run_debug_command(const Command& command, const char* request, Reply& reply);
