// What passes between SDL and an X server.
#include "sdl2.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace sdl2 {
#include <SDL2/SDL_syswm.h>
}

namespace {

SDL_X11EventHook s_hook = nullptr;
void* s_hook_user = nullptr;

}  // namespace

void SDL_SetX11EventHook(SDL_X11EventHook callback, void* userdata) {
    s_hook = callback;
    s_hook_user = userdata;
    sdl2::SDL_EventState(sdl2::SDL_SYSWMEVENT, callback ? SDL_ENABLE : SDL_DISABLE);
}

void see_system_event(sdl2::SDL_SysWMmsg* message) {
    if (s_hook && message->subsystem == sdl2::SDL_SYSWM_X11) {
        s_hook(s_hook_user, &message->msg.x11.event);
    }
}

// --- The X server's names of a window, the only properties that anybody asks for ----------------

SDL_PropertiesID SDL_GetWindowProperties(SDL_Window* window) {
    return SDL_GetWindowID(window);
}

static bool find_window(SDL_PropertiesID properties, sdl2::SDL_SysWMinfo* info) {
    SDL_VERSION(&info->version);
    sdl2::SDL_Window* window = sdl2::SDL_GetWindowFromID(properties);
    return window && sdl2::SDL_GetWindowWMInfo(window, info) == sdl2::SDL_TRUE &&
           info->subsystem == sdl2::SDL_SYSWM_X11;
}

Sint64 SDL_GetNumberProperty(SDL_PropertiesID properties, const char* name, Sint64 fallback) {
    sdl2::SDL_SysWMinfo info = {};
    return strcmp(name, SDL_PROP_WINDOW_X11_WINDOW_NUMBER) == 0 && find_window(properties, &info)
               ? Sint64(info.info.x11.window)
               : fallback;
}

void* SDL_GetPointerProperty(SDL_PropertiesID properties, const char* name, void* fallback) {
    sdl2::SDL_SysWMinfo info = {};
    return strcmp(name, SDL_PROP_WINDOW_X11_DISPLAY_POINTER) == 0 && find_window(properties, &info)
               ? info.info.x11.display
               : fallback;
}
