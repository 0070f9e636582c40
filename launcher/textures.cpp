#include "launcher/textures.h"

#include <GL/gl.h>

#include <cstdlib>

#include "support/image_file.h"

namespace {

constexpr uint64_t MOST_PIXELS = 16 << 20;

ImageFile read_for_gpu(const std::filesystem::path& path) {
    ImageFile image = read_image(path, nullptr, MOST_PIXELS);
    GLint longest = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &longest);
    return image.width > longest || image.height > longest ? ImageFile() : image;
}

LauncherTexture upload(const ImageFile& image) {
    if (!image) {
        return {};
    }
    LauncherTexture texture = {0, image.width, image.height};
    glGenTextures(1, &texture.id);
    glBindTexture(GL_TEXTURE_2D, texture.id);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, image.width, image.height, 0, GL_RGBA,
                 GL_UNSIGNED_BYTE, image.rgba.data());
    glBindTexture(GL_TEXTURE_2D, 0);
    return texture;
}

}  // namespace

LauncherTexture launcher_texture_load(const std::filesystem::path& path) {
    return upload(read_for_gpu(path));
}

LauncherTexture launcher_texture_load_colorkey(const std::filesystem::path& path, int tolerance) {
    ImageFile image = read_for_gpu(path);
    if (!image) {
        return {};
    }
    const uint8_t key[3] = {image.rgba[0], image.rgba[1], image.rgba[2]};
    for (size_t i = 0; i < image.rgba.size(); i += 4) {
        bool alike = true;
        for (size_t channel = 0; channel < 3; ++channel) {
            alike &= std::abs(image.rgba[i + channel] - key[channel]) <= tolerance;
        }
        if (alike) {
            image.rgba[i + 3] = 0;
        }
    }
    return upload(image);
}

void launcher_texture_free(LauncherTexture& texture) {
    if (texture.id) {
        glDeleteTextures(1, &texture.id);
        texture.id = 0;
    }
}
