#include "input/pad_sample.h"

#include "input/pad_protocol.h"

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

void psx_pad_apply_to_sio(int port, const PsxNetPad* record) {
    if (!record || port < 0 || port > 1) {
        return;
    }
    if (sio_pad_on_multitap(port) && !sio_get_multitap_analog()) {
        sio_set_pad_config_capable(port, 0);
    }
    sio_set_pad_state_slot(port, record->buttons);
    const uint8_t* sticks = record->sticks;
    if (record->type == PSX_NET_PAD_NEGCON) {
        sio_set_pad_sticks(port, sticks[0], 0x80, 0x80, 0x80);
        sio_set_pad_negcon(port, sticks[2], sticks[3], sticks[1]);
    } else {
        sio_set_pad_sticks(port, sticks[0], sticks[1], sticks[2], sticks[3]);
        sio_set_pad_negcon(port, 0, 0, 0);
    }
    sio_request_pad_type(port, record->type > PSX_NET_PAD_NEGCON ? 0 : record->type);
}
