// Tells a launcher outside that a VR session is ready, by the file that PSX_OPENXR_READY_FILE
// names. Emulation thread only.
#pragma once

// The session starts from the state in this slot: it is ready when that is loaded. With `refusal`,
// a literal, the state will never be loaded, and the receipt says why.
void vr_receipt_await_load(int slot, const char* refusal);

void publish_vr_receipt();  // once a frame; writes once for each session
