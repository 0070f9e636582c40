// The key bindings of the program that plays NES games, for four players, the light gun and the 3D
// camera, in a file that players can edit. Keys are SDL scancodes, 0 for none. Every change is
// saved immediately. Main thread.
#pragma once

#include <array>
#include <filesystem>

constexpr int NES_PLAYERS = 4, NES_BUTTONS = 8, NES_CAMERA_ACTIONS = 12;

class NesBindings {
  public:
    explicit NesBindings(const std::filesystem::path& path);

    // Players and buttons are numbered from 0, buttons in the order of the bindings page
    // (launcher/system_profiles.cpp).
    int get(int player, int button) const;
    void set(int player, int button, int key);
    void reset(int player);

    // Actions are numbered from 0, in the order of ACTIONS in nes_bindings.cpp.
    int get_camera(int action) const;
    void set_camera(int action, int key);
    void reset_camera();

    struct Zapper {
        bool mouse = true, crosshair = true;
    };
    Zapper zapper() const { return zapper_; }
    void set_zapper(Zapper zapper);

  private:
    std::filesystem::path path_;
    std::array<std::array<int, NES_BUTTONS>, NES_PLAYERS> keys_;
    std::array<int, NES_CAMERA_ACTIONS> camera_;
    Zapper zapper_;
};
