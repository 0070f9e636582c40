// Films: while the display shows 24-bit pictures, the presenter takes them from RAM. The software
// renderer then draws everything too, and nothing has to be read back from the card. Private to
// render/gl.
#pragma once

// Before every operation on VRAM: notices when a film begins or has ended.
void gl_film_follow_display();
