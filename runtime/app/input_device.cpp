#include "app/input_device.h"

#include "support/ascii.h"

InputDevice input_device(const std::string& setting) {
    const std::string name(trimmed(setting));
    const auto is = [&name](const char* word) { return equal_ignoring_case(name, word); };
    if (name.empty() || is("none")) {
        return {};
    }
    if (is("keyboard")) {
        return {INPUT_KEYBOARD, ""};
    }
    return {INPUT_GAMEPAD, is("auto") || is("gamepad") || is("controller") ? "" : name};
}
