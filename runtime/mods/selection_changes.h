// Changes of the player's selection, from the launcher and from the menu in the game. Each is kept
// in state.toml and resolved again, so that the launcher shows what it leads to; it takes effect at
// the next commit. 1, or 0 with the reason in `last_error`. For the files of this folder only.
#pragma once

#include <functional>
#include <string>

namespace TessaruneV4 {

// `change` does the change itself, and returns false with a reason when it cannot.
int change_selection(const std::function<bool(std::string* error)>& change);

int feature_enable_impl(const char* package, const char* feature, int enable);
int feature_set_option_impl(const char* package, const char* feature, const char* option,
                            const char* value);

// The selection as it stands becomes the plan that the launcher shows.
void resolve_preview();

// Whether a plugin of this feature has switched vsync off although its manifest doesn't say so.
bool feature_forced_vsync_off(const std::string& package, const std::string& feature);

}  // namespace TessaruneV4
