// Switches and numbers from PSX_ variables. Any thread, while nobody changes the environment. What a
// hot path asks again and again is an EnvSwitch (support/env_switch.h).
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
