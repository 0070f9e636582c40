// The launcher's pictures as textures. One that is missing stays empty, and screens leave it out or
// draw something in its place. Window thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "launcher/model.h"

// ---- Files as OpenGL textures, which belong to the launcher's context ----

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

// ---- The launcher's own ----

enum class Picture {
    BOX_ART,
    PAD,
    PAD_ANALOG,
    PAD_DIGITAL,
    BRAND,
    WORDMARK,
    VERDICT_OK,
    VERDICT_WARN,
    VERDICT_BAD,
    VERDICT_NONE,
    MEMORY_CARD,
    COUNT
};

// Resolves a path among the launcher's data beside the program; absolute paths stay.
std::string asset(std::string_view path);

void load_pictures(const LauncherModel& m);
void free_pictures();
const LauncherTexture& picture(Picture which);

// Draws a texture as large as fits into the box, in its own proportions. Returns the drawn size.
struct PictureSize {
    float width = 0, height = 0;
};
PictureSize fitted(const LauncherTexture& texture, float width, float height);
void draw_picture(const LauncherTexture& texture, PictureSize size, float rounding = 0);
