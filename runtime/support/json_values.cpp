#include "support/json_values.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>

#include "support/json_text.h"

namespace {

void write_hex_digits(std::string& out, uint64_t number, int digits) {
    const char* const symbols = "0123456789ABCDEF";
    digits = std::max(digits, (int(std::bit_width(number)) + 3) / 4);
    while (digits-- > 0) {
        out += symbols[number >> 4 * digits & 15];
    }
}

void write_hex(std::string& out, const Value& value) {
    out += "\"0x";
    write_hex_digits(out, value.number, int(value.size));
    out += '"';
}

void write_fixed(std::string& out, const Value& value) {
    const double number = std::bit_cast<double>(value.number);
    char text[400];
    const auto [end, error] =
        std::to_chars(text, text + sizeof text, number, std::chars_format::fixed, int(value.size));
    const bool printable = std::isfinite(number) && error == std::errc();
    out += printable ? std::string_view(text, size_t(end - text)) : "null";
}

void write_hex_text(std::string& out, const Value& value) {
    const char* const symbols = "0123456789abcdef";
    const auto* bytes = static_cast<const uint8_t*>(value.data);
    constexpr size_t REST_OF_REPLY = 200;  // without space for it, appending copies the whole text
    const size_t start = out.size();
    out.reserve(start + 2 * value.size + REST_OF_REPLY);
    out.resize(start + 2 * value.size + 2, '"');
    char* at = &out[start + 1];
    for (size_t i = 0; i < value.size; i++) {
        *at++ = symbols[bytes[i] >> 4];
        *at++ = symbols[bytes[i] & 15];
    }
}

void write_json(std::string& out, const Value& value) {
    out.append(static_cast<const char*>(value.data), value.size);
}

void write_member(std::string& out, std::string_view name, const Value& value) {
    out += '"';
    out += name;
    out += "\":";
    value.write(out, value);
}

constexpr uint64_t IN_HEX = 1;

// Writes the values of MEMBERS(). `names` is the macro's argument list as text, such as
// "stats.plans, stats.refused"; each member is named after the last part of its expression.
void write_each(std::string& out, std::string_view names, const Value& values) {
    for (size_t i = 0; i < values.size; i++) {
        const std::string_view name = names.substr(0, names.find(','));
        out += i ? "," : "";
        write_member(out, name.substr(name.find_last_of(".> ") + 1),
                     values.number == IN_HEX ? hex(static_cast<const uint64_t*>(values.data)[i])
                                             : static_cast<const Value*>(values.data)[i]);
        names.remove_prefix(std::min(name.size() + 1, names.size()));
    }
}

void write_members(std::string& out, const Member* members, size_t count) {
    for (size_t i = 0; i < count; i++) {
        const Member& member = members[i];
        out += i ? "," : "";
        const bool is_one = member.value.write;
        (is_one ? write_member : write_each)(out, member.name, member.value);
    }
}

void write_object(std::string& out, const Value& value) {
    out += '{';
    write_members(out, static_cast<const Member*>(value.data), value.size);
    out += '}';
}

template <typename Word>
void write_words(std::string& out, const Value& value) {
    out += '[';
    for (size_t i = 0; i < value.size; i++) {
        out += i ? ",\"0x" : "\"0x";
        write_hex_digits(out, static_cast<const Word*>(value.data)[i], int(value.number));
        out += '"';
    }
    out += ']';
}

template <typename Number>
void append_number(std::string& out, Number number) {
    char text[24];
    out.append(text, std::to_chars(text, text + sizeof text, number).ptr);
}

}  // namespace

Value::Value(double number) : Value(fixed(number, 3)) {}

void Value::write_bool(std::string& out, const Value& value) {
    out += value.number ? "true" : "false";
}

void Value::write_unsigned(std::string& out, const Value& value) {
    append_number(out, value.number);
}

void Value::write_signed(std::string& out, const Value& value) {
    append_number(out, int64_t(value.number));
}

void Value::write_text(std::string& out, const Value& value) {
    out += '"';
    out += json_escaped({static_cast<const char*>(value.data), value.size});
    out += '"';
}

Value hex(uint64_t number, int digits) {
    return {write_hex, number, nullptr, size_t(digits)};
}

Value fixed(double number, int decimals) {
    return {write_fixed, std::bit_cast<uint64_t>(number), nullptr, size_t(decimals)};
}

Value hex_text(const void* bytes, size_t count) {
    return {write_hex_text, 0, bytes, count};
}

Value json(std::string_view text) {
    return {write_json, 0, text.data(), text.size()};
}

Value list(std::initializer_list<Value> items) {
    return numbers(items.begin(), items.size());
}

Value each(std::initializer_list<Value> items) {
    return {nullptr, 0, items.begin(), items.size()};
}

Value each_in_hex(std::initializer_list<uint64_t> numbers) {
    return {nullptr, IN_HEX, numbers.begin(), numbers.size()};
}

Value object(std::initializer_list<Member> members) {
    return {write_object, 0, members.begin(), members.size()};
}

Value hex_words(const uint32_t* items, size_t count, int digits) {
    return {write_words<uint32_t>, uint64_t(digits), items, count};
}

Value hex_bytes(const uint8_t* items, size_t count) {
    return {write_words<uint8_t>, 2, items, count};
}

void write_members(std::string& out, std::initializer_list<Member> members) {
    write_members(out, members.begin(), members.size());
}

void JsonObject::add(std::initializer_list<Member> members) {
    out_ += out_.back() == '{' ? "" : ",";
    write_members(out_, members);
}
