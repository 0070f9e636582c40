// A PSX_ environment switch: read when it is first asked for, one comparison afterwards. The first
// character of the value decides.
#pragma once

#include <cstdlib>

enum class EnvRule {
    ON_UNLESS_0,     // unset, empty and anything but "0..." are on
    OFF_UNLESS_SET,  // unset, empty and "0..." are off
    OFF_UNLESS_1     // only "1..." is on
};

class EnvSwitch {
  public:
    constexpr EnvSwitch(const char* name, EnvRule rule) : name_(name), rule_(rule) {}

    bool on() { return state_ > 0 || (state_ < 0 && read()); }

  private:
    bool read() {
        const char* value = std::getenv(name_);
        char first = value ? *value : '\0';
        bool on = rule_ == EnvRule::ON_UNLESS_0      ? first != '0'
                  : rule_ == EnvRule::OFF_UNLESS_SET ? first != '\0' && first != '0'
                                                     : first == '1';
        state_ = on;
        return on;
    }

    const char* name_;
    EnvRule rule_;
    int state_ = -1;
};
