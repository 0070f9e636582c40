// What the sanitizers should not report: memory that the desktop's libraries keep to the end.
#ifdef __SANITIZE_ADDRESS__
#include <dlfcn.h>
#include <link.h>

#include <string_view>

extern "C" const char* __lsan_default_suppressions() {
    return "leak:libSDL2\nleak:libSDL3\nleak:libX11\nleak:libxcb\nleak:libGL\nleak:libEGL\n"
           "leak:libgallium\nleak:_dri.so\nleak:libLLVM\nleak:libvulkan\nleak:libdbus\n"
           "leak:libfontconfig\nleak:libpulse\nleak:libasound\n";
}

// The system's libraries stay loaded: what nobody points to any more looks lost.
extern "C" int dlclose(void* library) {
    static const auto close = reinterpret_cast<int (*)(void*)>(dlsym(RTLD_NEXT, "dlclose"));
    const link_map* map = nullptr;
    const bool known = dlinfo(library, RTLD_DI_LINKMAP, &map) == 0 && map;
    const std::string_view name = known ? map->l_name : "";
    return name.starts_with("/usr/") || name.starts_with("/lib") ? 0 : close(library);
}
#endif
