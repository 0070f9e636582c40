#include "app/input_device.h"

#include "support/ascii.h"

InputDevice input_device(const std::string& setting) {
    constexpr char BLANKS[] = " \t\r\n";
    const size_t begin = setting.find_first_not_of(BLANKS);
    if (begin == std::string::npos) {
        return {};
    }
    const std::string name = setting.substr(begin, setting.find_last_not_of(BLANKS) + 1 - begin);
    const auto is = [&name](const char* word) { return equal_ignoring_case(name, word); };
    if (is("none")) {
        return {};
    }
    if (is("keyboard")) {
        return {INPUT_KEYBOARD, ""};
    }
    return {INPUT_GAMEPAD, is("auto") || is("gamepad") || is("controller") ? "" : name};
}
