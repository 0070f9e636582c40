// Letters with accents for a game's own font, drawn onto copies of the letters that it has. Pure
// functions; any thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace TessaruneV4 {

// 4 bits a pixel, the left one of two in the lower bits. Cells count row by row.
struct NativeFontAtlas {
    uint32_t width, height, cell_width, cell_height;
    std::vector<uint8_t> pixels;
};

enum class NativeGlyphMark { ACUTE, TILDE, DIAERESIS, INVERTED, GRAVE, CIRCUMFLEX, CEDILLA };

// Fills the empty cell `target`. The topmost `strip_rows` rows of the source are left out: an i
// without its dot. False with a message, and nothing changed.
bool native_font_compose(NativeFontAtlas& atlas, uint16_t source, uint16_t target,
                         NativeGlyphMark mark, std::string& error, uint32_t strip_rows = 0);

}  // namespace TessaruneV4
