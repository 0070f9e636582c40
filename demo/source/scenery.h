// The yard as it stands: sky, land around, ground, fence.
#pragma once

void draw_scenery(void);
