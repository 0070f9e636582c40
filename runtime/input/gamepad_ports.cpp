#include "input/gamepad_ports.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "input/mod_pads.h"
#include "input/mouse_policy.h"
#include "input/pad_protocol.h"
#include "input/wheel_force.h"
#include "mods/mod_changes.h"
#include "netplay/netplay.h"
#include "support/ascii.h"
#include "support/c_results.h"

PlayerInput g_players[2];

namespace {

std::string guid_text(SDL_GUID guid) {
    char text[33];
    SDL_GUIDToString(guid, text, sizeof text);
    return text;
}

// The chosen gamepad is gone, or the port is not for it any more.
bool must_close(const PlayerInput& player) {
    if (!player.gamepad) {
        return false;
    }
    const std::string guid = guid_text(SDL_GetJoystickGUID(SDL_GetGamepadJoystick(player.gamepad)));
    return player.kind != INPUT_GAMEPAD || !SDL_GamepadConnected(player.gamepad) ||
           (*player.guid && guid != player.guid);
}

struct Plugged {
    SDL_JoystickID id;
    std::string guid;
};

std::vector<Plugged> plugged_in() {
    std::vector<Plugged> all;
    int count = 0;
    SDL_JoystickID* const ids = SDL_GetGamepads(&count);
    for (int i = 0; i < count; ++i) {
        all.push_back({ids[i], guid_text(SDL_GetGamepadGUIDForID(ids[i]))});
    }
    SDL_free(ids);
    return all;
}

// The one of its model that the port's player chose, or else another of them. 0 when there is none
// but for the one that is `taken`.
SDL_JoystickID gamepad_of_model(const PlayerInput& player, const std::vector<Plugged>& all,
                                SDL_JoystickID taken) {
    SDL_JoystickID chosen = 0;
    int number = 0;
    for (const Plugged& gamepad : all) {
        if (gamepad.guid == player.guid) {
            ++number;
            if (gamepad.id != taken && (!chosen || number == player.number)) {
                chosen = gamepad.id;
            }
        }
    }
    return chosen;
}

// The port's last gamepad comes first, then the one that its player chose, then any. What the other
// port has, had last or waits for is left to it. 0 when there is none.
SDL_JoystickID choose_gamepad(const PlayerInput& player, const PlayerInput& other) {
    const std::vector<Plugged> all = plugged_in();
    const auto last_of = [&all](const PlayerInput& port) -> SDL_JoystickID {
        const auto found = std::ranges::find_if(all, [&port](const Plugged& gamepad) {
            return port.kind == INPUT_GAMEPAD && int32_t(gamepad.id) == port.preferred_instance &&
                   (!*port.guid || gamepad.guid == port.guid);
        });
        return found == all.end() ? 0 : found->id;
    };
    const SDL_JoystickID open = other.gamepad ? SDL_JoystickID(other.instance) : 0;
    const SDL_JoystickID last = last_of(player), theirs = open ? open : last_of(other);
    if (last && last != open) {
        return last;
    }
    if (const SDL_JoystickID chosen = gamepad_of_model(player, all, theirs)) {
        return chosen;
    }
    const bool waits = other.kind == INPUT_GAMEPAD && !theirs;
    const SDL_JoystickID awaited = waits ? gamepad_of_model(other, all, 0) : theirs;
    const auto free = std::ranges::find_if(
        all, [awaited](const Plugged& gamepad) { return gamepad.id != awaited; });
    return free == all.end() ? 0 : free->id;
}

void open_gamepad(PlayerInput& player, int number, SDL_JoystickID id) {
    player.gamepad = id ? SDL_OpenGamepad(id) : nullptr;
    if (!player.gamepad) {
        return;
    }
    player.instance = player.preferred_instance = int32_t(id);
    copy_text(player.guid, guid_text(SDL_GetGamepadGUIDForID(id)));
    const char* name = SDL_GetGamepadName(player.gamepad);
    player.wheel = psx_controller_name_is_wheel(name);
    std::printf("tessarune runtime: opened controller for slot %d (instance %d): %s\n", number,
                player.instance, name ? name : "(unnamed)");
    if (player.wheel) {
        std::printf(
            "tessarune runtime: steering wheel detected for slot %d; using JogCon SIO input\n",
            number);
    }
}

void announce(const PlayerInput& player, int port) {
    const PsxModPadPolicy& policy = g_mod_changes.pad_policy[port];
    const int mode = policy.decide ? int(policy.initial_mode) : player.pad_mode;
    const int forced = mod_pad_transform_initial_type(uint32_t(port));
    const int type = forced >= 0               ? forced
                     : player.wheel            ? PAD_JOGCON
                     : mode == PAD_MODE_ANALOG ? PAD_ANALOG
                                               : PAD_DIGITAL;
    const bool may_configure =
        policy.decide ? policy.configurable != 0 : player.pad_mode != PAD_MODE_DIGITAL;
    sio_set_pad_connected(port, player.kind != INPUT_NONE);
    sio_set_pad_config_capable(port, may_configure || type == PAD_ANALOG || type == PAD_JOGCON);
    sio_set_pad_type(port, type, 0x80, 0x80, 0x80, 0x80);
}

}  // namespace

void refresh_player_devices() {
    psx_local_mouse_reset();
    for (int port = 0; port < 2; ++port) {
        PlayerInput& player = g_players[port];
        if (must_close(player)) {
            close_player(player);
        }
        if (player.kind == INPUT_GAMEPAD && !player.gamepad) {
            open_gamepad(player, port + 1, choose_gamepad(player, g_players[1 - port]));
        }
        if (!psx_netplay_active()) {
            announce(player, port);
        }
    }
}

bool gamepad_waits_for_port(int port) {
    const PlayerInput& player = g_players[port];
    return player.kind == INPUT_GAMEPAD && !player.gamepad &&
           choose_gamepad(player, g_players[1 - port]) != 0;
}

void close_player(PlayerInput& player) {
    psx_jogcon_haptic_close(&player.haptic);
    if (player.gamepad) {
        SDL_RumbleGamepad(player.gamepad, 0, 0, 0);
        SDL_CloseGamepad(player.gamepad);
    }
    player.gamepad = nullptr;
    player.instance = -1;
    player.wheel = false;
}

bool psx_controller_name_is_wheel(const char* name) {
    static constexpr const char* WORDS[] = {
        "wheel", "g29",  "g920", "g923",      "g27",          "g25",     "driving force", "t150",
        "t300",  "t500", "t248", "tx racing", "thrustmaster", "fanatec", "moza"};
    const std::string lower = ascii_lower(name ? name : "");
    return std::any_of(std::begin(WORDS), std::end(WORDS),
                       [&lower](const char* word) { return lower.find(word) != lower.npos; });
}

InputDevice input_device(const std::string& setting) {
    const std::string name(trimmed(setting));
    const auto is = [&name](const char* word) { return equal_ignoring_case(name, word); };
    if (name.empty() || is("none")) {
        return {};
    }
    if (is("keyboard")) {
        return {INPUT_KEYBOARD, ""};
    }
    if (is("auto") || is("gamepad") || is("controller")) {
        return {INPUT_GAMEPAD, ""};
    }
    const size_t space = name.rfind(' ');
    int number = 1;
    if (space != name.npos && parse_number(std::string_view(name).substr(space + 1), &number)) {
        return {INPUT_GAMEPAD, std::string(trimmed(name.substr(0, space))), std::max(number, 1)};
    }
    return {INPUT_GAMEPAD, name};
}

std::string input_device_setting(const InputDevice& device) {
    return device.kind == INPUT_NONE       ? "none"
           : device.kind == INPUT_KEYBOARD ? "keyboard"
           : device.guid.empty()           ? "gamepad"
           : device.number > 1             ? device.guid + " " + std::to_string(device.number)
                                           : device.guid;
}
