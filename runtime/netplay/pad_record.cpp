#include "netplay/pad_record.h"

namespace {

uint8_t snapped_to_centre(uint8_t axis) {
    return axis >= 105 && axis <= 151 ? 0x80 : axis;
}

}  // namespace

void psx_netplay_normalize_pad(PsxNetPad* record) {
    if (!record) {
        return;
    }
    record->valid = 1;
    if (record->type > PSX_NET_PAD_NEGCON) {
        record->type = PSX_NET_PAD_DIGITAL;
    }
    // Only the twist of a neGcon is a stick; its buttons have their rest position at 0.
    const int sticks = record->type == PSX_NET_PAD_NEGCON ? 1 : 4;
    for (int axis = 0; axis < sticks; ++axis) {
        record->sticks[axis] =
            record->type == PSX_NET_PAD_DIGITAL ? 0x80 : snapped_to_centre(record->sticks[axis]);
    }
}

void psx_pad_apply_to_sio(int, const PsxNetPad*) {}
