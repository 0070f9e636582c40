// Pictures from files as OpenGL textures. They belong to the launcher's context and are freed
// before it closes. Main thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

struct LauncherTexture {
    uint32_t id = 0;  // OpenGL's name; 0: none
    int width = 0, height = 0;

    explicit operator bool() const { return id != 0; }
};

// An empty texture for what is missing, broken or too large.
LauncherTexture launcher_texture_load(const std::filesystem::path& path);

// Every pixel whose red, green and blue are within `tolerance` of the top left one's is
// transparent.
LauncherTexture launcher_texture_load_colorkey(const std::filesystem::path& path, int tolerance);

void launcher_texture_free(LauncherTexture& texture);
