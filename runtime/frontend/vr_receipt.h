// Tells a launcher outside that a VR session is ready, by the file that PSX_OPENXR_READY_FILE
// names. Emulation thread only.
#pragma once

void publish_vr_receipt();  // once a frame; writes once for each session
