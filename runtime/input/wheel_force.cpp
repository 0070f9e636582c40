#include "input/wheel_force.h"

#include <SDL3/SDL.h>

#include <cstdio>

#include "input/gamepad_ports.h"

namespace {

constexpr uint32_t PULSE_MS = 120;  // length of new effects, until play() sets another

bool s_enabled = false;

SDL_HapticEffect constant_effect(int16_t level, uint32_t milliseconds) {
    SDL_HapticEffect effect{};
    effect.constant.type = SDL_HAPTIC_CONSTANT;
    effect.constant.direction = {SDL_HAPTIC_CARTESIAN, {1, 0, 0}};
    effect.constant.length = milliseconds;
    effect.constant.level = level;
    return effect;
}

SDL_HapticEffect spring_effect(int16_t coefficient, uint32_t milliseconds) {
    SDL_HapticEffect effect{};
    effect.condition.type = SDL_HAPTIC_SPRING;
    effect.condition.direction.type = SDL_HAPTIC_CARTESIAN;
    effect.condition.length = milliseconds;
    effect.condition.right_sat[0] = effect.condition.left_sat[0] = 0xFFFF;
    effect.condition.right_coeff[0] = effect.condition.left_coeff[0] = coefficient;
    return effect;
}

int create(SDL_Haptic* device, uint16_t feature, const SDL_HapticEffect& effect) {
    return SDL_GetHapticFeatures(device) & feature ? SDL_CreateHapticEffect(device, &effect) : -1;
}

void play(SDL_Haptic* device, int id, int16_t force, const SDL_HapticEffect& effect) {
    if (id < 0) {
        return;
    }
    if (force == 0) {
        SDL_StopHapticEffect(device, id);
    } else if (SDL_UpdateHapticEffect(device, id, &effect)) {
        SDL_RunHapticEffect(device, id, 1);
    }
}

}  // namespace

void psx_jogcon_ffb_set_player_enabled(int on) {
    if ((on != 0) == s_enabled) {
        return;
    }
    s_enabled = on != 0;
    for (PlayerInput& player : g_players) {
        if (!s_enabled) {
            psx_jogcon_haptic_stop(&player.haptic);
        }
    }
    std::printf("tessarune: EXPERIMENTAL JogCon wheel force feedback %s (player setting)\n",
                on ? "on" : "off");
}

int psx_jogcon_ffb_player_enabled() {
    return s_enabled;
}

bool psx_jogcon_haptic_open(JogconHaptic* haptic, SDL_Joystick* joystick) {
    *haptic = {};
    if (!joystick || !(SDL_WasInit(SDL_INIT_HAPTIC) || SDL_InitSubSystem(SDL_INIT_HAPTIC))) {
        return false;
    }
    haptic->device = SDL_OpenHapticFromJoystick(joystick);
    if (!haptic->device) {
        return false;
    }
    haptic->constant_effect =
        create(haptic->device, SDL_HAPTIC_CONSTANT, constant_effect(0, PULSE_MS));
    haptic->spring_effect = create(haptic->device, SDL_HAPTIC_SPRING, spring_effect(0, PULSE_MS));
    if (haptic->constant_effect < 0 && haptic->spring_effect < 0) {
        psx_jogcon_haptic_close(haptic);
        return false;
    }
    return true;
}

void psx_jogcon_haptic_close(JogconHaptic* haptic) {
    if (haptic->device) {
        psx_jogcon_haptic_stop(haptic);
        SDL_CloseHaptic(haptic->device);
    }
    *haptic = {};
}

void psx_jogcon_haptic_play(JogconHaptic* haptic, int16_t constant, int16_t spring,
                            uint32_t milliseconds) {
    if (haptic->device) {
        play(haptic->device, haptic->constant_effect, constant,
             constant_effect(constant, milliseconds));
        play(haptic->device, haptic->spring_effect, spring, spring_effect(spring, milliseconds));
    }
}

void psx_jogcon_haptic_stop(JogconHaptic* haptic) {
    psx_jogcon_haptic_play(haptic, 0, 0, 0);
}
