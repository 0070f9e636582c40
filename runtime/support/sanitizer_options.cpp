// What the sanitizers should not report: memory that the desktop's libraries keep to the end.
#ifdef __SANITIZE_ADDRESS__
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libSDL2\nleak:libSDL3\nleak:libX11\nleak:libxcb\nleak:libGL\nleak:libEGL\n"
           "leak:libgallium\nleak:_dri.so\nleak:libLLVM\nleak:libvulkan\nleak:libdbus\n"
           "leak:libfontconfig\nleak:libpulse\nleak:libasound\n";
}
#endif
