#include "gpu/presenter.h"

#include "support/assertions.h"

const Presenter NO_PRESENTER = {
    .show_vram = nullptr,
    .show_staged = [](const StagedPicture&) {},
    .show_blank = [] {},
    .show_again = [] {},
    .forget = [] {},
    .fetch_vram = [] {},
    .restage_vram = [] {},
    .set_swap_interval = [](int) {},
    .takes_screenshots = false,
    .between = nullptr,
    .frame_ended = nullptr,
    .close = [] {},
};

namespace {

const Presenter* current = &NO_PRESENTER;

}  // namespace

const Presenter& presenter() {
    return *current;
}
void set_presenter(const Presenter& presenter) {
    ASSERT_DOOR(presenter.show_staged && presenter.show_blank && presenter.show_again &&
                presenter.forget && presenter.fetch_vram && presenter.restage_vram &&
                presenter.set_swap_interval && presenter.close);
    current = &presenter;
}
