#include "debug/reply.h"

void Reply::add(std::initializer_list<Member> members) {
    members_ += ',';
    write_members(members_, members);
}

void Reply::splice(std::string_view members) {
    if (!members.empty()) {
        members_ += ',';
        members_ += members;
    }
}

void Reply::fail(std::string_view error, const char* key) {
    ok_ = false;
    members_.clear();
    add({{key, error}});
}

std::string Reply::as_object() const {
    return members_.empty() ? "{}" : '{' + members_.substr(1) + '}';
}

std::string Reply::take_line(int id) {
    if (silent_) {
        return "";
    }
    members_.insert(0, "{\"id\":" + std::to_string(id) + (ok_ ? ",\"ok\":true" : ",\"ok\":false"));
    members_ += "}\n";
    return std::move(members_);
}

ReplyList::ReplyList(Reply& reply, const char* name) : out_(reply.members_) {
    out_ += ",\"";
    out_ += name;
    out_ += "\":[";
}

ReplyList::~ReplyList() {
    if (!ended_) {
        out_ += ']';
    }
}

void ReplyList::end(const char* length_name) {
    out_ += "],\"";
    out_ += length_name;
    out_ += "\":";
    out_ += std::to_string(count_);
    ended_ = true;
}

bool ReplyList::add(const Value& value) {
    if (out_.size() > LONGEST_REPLY) {
        return false;
    }
    out_ += count_++ ? "," : "";
    value.write(out_, value);
    return true;
}
