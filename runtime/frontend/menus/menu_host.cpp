#include "frontend/menus/menu_host.h"

// No provider is attached yet.

static const PsxMenuProvider* registered = nullptr;

int psx_menu_set_provider(const PsxMenuProvider* provider) {
    if (provider && provider->version != 1) {
        return 0;
    }
    registered = provider;
    return 1;
}
const PsxMenuProvider* psx_menu_provider() {
    return registered;
}

void host_pause_service() {}

void brannic_overlay_setup(const char*, const std::string&) {}
