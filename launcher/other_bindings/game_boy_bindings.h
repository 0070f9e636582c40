// Keys of the Game Boy's host, two for each button, in its preferences file. A key presses one
// button only. Every change is written at once. Window thread.
#pragma once

#include <array>
#include <filesystem>

constexpr int GAME_BOY_BUTTONS = 8, GAME_BOY_SLOTS = 2;

class GameBoyBindings {
  public:
    explicit GameBoyBindings(const std::filesystem::path& path);

    // Buttons and slots count from 0; keys are SDL's scancodes, 0 for none.
    int get(int button, int slot = 0) const;
    void set(int button, int key, int slot = 0);  // takes the key away from other buttons
    void reset();

  private:
    using Keys = std::array<std::array<int, GAME_BOY_SLOTS>, GAME_BOY_BUTTONS>;
    void take(int key, int button, int slot);
    void save() const;

    std::filesystem::path path_;
    Keys keys_;
};
