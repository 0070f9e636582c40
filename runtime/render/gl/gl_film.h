// Films: while the display shows 24-bit pictures, their frames stay in RAM, where the presenter
// takes them from. Private to render/gl.
#pragma once

// Before every operation on VRAM: notices when a film begins or has ended.
void gl_film_follow_display();

// Whether an upload is a frame of the running film, which the card never needs.
bool gl_film_takes_upload(int x, int y, int w, int h);

// After a state load: whatever ran before, begin with what the display shows now.
void gl_film_restart();
