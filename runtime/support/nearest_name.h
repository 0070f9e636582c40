// What a player may have meant by a name that nobody knows, for messages. No state; any thread.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// The known name that the fewest changed letters lead to; of one that stands whole in the other,
// the rest counts little. Empty when nothing is near.
std::string_view nearest_name(std::string_view name, const std::vector<std::string_view>& known);

// "; did you mean X?" for the end of a message; empty when nothing is near.
std::string did_you_mean(std::string_view name, const std::vector<std::string_view>& known);
