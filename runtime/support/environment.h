// Switches and numbers from PSX_ variables. Any thread, while nobody changes the environment.
#pragma once

#include <cstdint>
#include <optional>

// The variable's text; null when it is unset or empty.
const char* environment_text(const char* name);

// Everything but a leading 0 means yes. Nothing when the variable is unset or empty.
std::optional<bool> environment_switch(const char* name);

// A text that is no number is reported on standard error and counts as unset.
std::optional<int> environment_integer(const char* name);
std::optional<double> environment_number(const char* name);

// Decimal, 0x... or 0...; the default when unset, empty or no number.
uint32_t environment_word(const char* name, uint32_t fallback);

// For what is asked again and again: read when it is first asked for, one comparison afterwards.
// The first character of the value decides.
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
    bool read();

    const char* name_;
    EnvRule rule_;
    int state_ = -1;
};
