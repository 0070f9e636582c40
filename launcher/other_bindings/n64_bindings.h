// The key and gamepad bindings of the program that plays Nintendo 64 games, in its input file.
// Every change is saved immediately. Main thread.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <string>

constexpr int N64_INPUTS = 18, N64_SLOTS = 2;
enum N64Device { N64_KEYBOARD = 0, N64_PAD, N64_DEVICES };

// What an input can be bound to, in the order of KINDS in n64_bindings.cpp.
enum N64BindingKind {
    N64_UNBOUND = 0,
    N64_KEY,            // SDL scancode
    N64_BUTTON,         // this and the next two: SDL's gamepad buttons and axes
    N64_AXIS_POSITIVE,  // right, down, or a pressed trigger
    N64_AXIS_NEGATIVE,
    N64_JOYSTICK_BUTTON,  // this and the next two: joysticks that aren't gamepads
    N64_JOYSTICK_AXIS_POSITIVE,
    N64_JOYSTICK_AXIS_NEGATIVE,
    N64_KINDS
};

struct N64Binding {
    int kind = N64_UNBOUND;
    int value = -1;  // SDL's number of the key, button or axis

    bool operator==(const N64Binding&) const = default;
};

class N64Bindings {
  public:
    explicit N64Bindings(const std::filesystem::path& path);  // "": input.cfg

    // Inputs are the buttons and stick directions of the console's pad, numbered from 0 in the
    // order of the bindings page (launcher/system_profiles.cpp). Slot 0 is the normal binding, slot
    // 1 the alternative. Returns no binding for invalid arguments.
    N64Binding get(int device, int input, int slot) const;
    void set(int device, int input, int slot, N64Binding binding);
    void reset_device(int device);

  private:
    using Slots = std::array<N64Binding, N64_SLOTS>;
    void save() const;

    std::filesystem::path path_;
    std::array<std::array<Slots, N64_INPUTS>, N64_DEVICES> bindings_;
};

std::string n64_binding_label(N64Binding binding);
