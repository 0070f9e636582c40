#include "launcher/other_bindings/pad_layouts.h"

#include <fmt/format.h>

#include <iterator>

#include "support/ascii.h"

namespace {

std::string new_file(const PadLayout& layout, const char* notes) {
    std::string text =
        "; Each line lists the gamepad buttons and axes that press a button of the console.\n"
        "; A gamepad can have its own table, [mapping.GUID], with the GUID that SDL gives it.\n"
        "; [gamepads] lists all gamepads that have been used.\n";
    text += notes;
    text += "\n[mapping]\n";
    for (const PadLayout::Row& row : layout.rows) {
        text += fmt::format("{:<{}} = {}\n", row.name, layout.key_width, row.default_source);
    }
    return text;
}

}  // namespace

// The letters differ because buttons are mapped by position: the console's A is on the right, where
// SDL has B.
const PadLayout SNES_PAD_LAYOUT = {.rows = {{"up", "dpup"},
                                            {"down", "dpdown"},
                                            {"left", "dpleft"},
                                            {"right", "dpright"},
                                            {"select", "back"},
                                            {"start", "start"},
                                            {"a", "b"},
                                            {"b", "a"},
                                            {"x", "y"},
                                            {"y", "x"},
                                            {"l", "leftshoulder"},
                                            {"r", "rightshoulder"}},
                                   .first_direction = 0,
                                   .deadzone = 10,
                                   .key_width = 11,
                                   .new_file = [] { return new_file(SNES_PAD_LAYOUT, ""); }};

const PadLayout N64_PAD_LAYOUT = {
    .rows = {{"a", "a"},
             {"b", "b"},
             {"z", "lefttrigger+"},
             {"start", "start"},
             {"dpad_up", "dpup"},
             {"dpad_down", "dpdown"},
             {"dpad_left", "dpleft"},
             {"dpad_right", "dpright"},
             {"l", "leftshoulder"},
             {"r", "rightshoulder"},
             {"c_up", "righty-"},
             {"c_down", "righty+"},
             {"c_left", "rightx-"},
             {"c_right", "rightx+"},
             {"stick_up", "lefty-"},
             {"stick_down", "lefty+"},
             {"stick_left", "leftx-"},
             {"stick_right", "leftx+"}},
    .first_direction = 4,
    .deadzone = 15,
    .key_width = 11,
    .new_file = [] {
        return new_file(N64_PAD_LAYOUT, "; Keys of the keyboard are not in this file.\n");
    }};

int snes_row_of_page(int row) {
    static constexpr int ROWS[] = {0, 1, 2, 3, 6, 7, 8, 9, 10, 11, 5, 4};
    return row >= 0 && size_t(row) < std::size(ROWS) ? ROWS[row] : -1;
}

const char* snes_legacy_source(std::string_view name) {
    static constexpr struct {
        const char* name;
        const char* source;
    } LEGACY[] = {
        {"dpadup", "dpup"},
        {"dpaddown", "dpdown"},
        {"dpadleft", "dpleft"},
        {"dpadright", "dpright"},
        {"a", "a"},
        {"b", "b"},
        {"x", "x"},
        {"y", "y"},
        {"back", "back"},
        {"start", "start"},
        {"guide", "guide"},
        {"l1", "leftshoulder"},
        {"lb", "leftshoulder"},
        {"r1", "rightshoulder"},
        {"rb", "rightshoulder"},
        {"l2", "lefttrigger"},
        {"r2", "righttrigger"},
        {"l3", "leftstick"},
        {"r3", "rightstick"},
    };
    for (const auto& entry : LEGACY) {
        if (equal_ignoring_case(entry.name, name)) {
            return entry.source;
        }
    }
    return nullptr;
}
