#include "core/cpu/gte_projection.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <vector>

#include "core/cpu/gte_precision.h"
#include "core/cpu/gte_watch.h"
#include "core/cpu/pgxp.h"
#include "enhance/widescreen.h"

namespace {

struct Ratio {
    int numerator = 1, denominator = 1;

    bool changes() const { return numerator != denominator; }
    int64_t of(int64_t value) const { return value * numerator / denominator; }
};

struct {
    Ratio distance;  // of the projection plane
    Ratio squash;    // of x, so that more of the world fits into the console's width
    int far = 900;   // depth from which on geometry belongs to the dome of the sky
    bool dome_spreads = false;
    Ratio dome;
    std::vector<uint32_t> dome_sites;  // physical, ascending
} view;

void follow_view() {
    gte_watch(GTE_WATCH_VIEW, view.distance.changes() || view.squash.changes() ||
                                  (view.dome_spreads && view.dome.changes()));
}

// What the last vertex was projected with, for another thread. The number is odd while it changes.
struct {
    std::atomic<uint32_t> number;
    std::atomic<int32_t> h, ofx, ofy;
    std::atomic<bool> wanted;
    bool known = false;
} published;

void publish(const GteScreenProjection& now) {
    if (published.known && published.h == now.h && published.ofx == now.ofx &&
        published.ofy == now.ofy) {
        return;
    }
    published.number.fetch_add(1);
    published.h = now.h;
    published.ofx = now.ofx;
    published.ofy = now.ofy;
    published.known = true;
    published.number.fetch_add(1);
}

}  // namespace

void gte_set_fov_scale(int num, int den) {
    view.distance = num >= 1 && den >= 1 ? Ratio{num, den} : Ratio{};
    follow_view();
}

void gte_set_display_aspect(int width, int height) {
    view.squash = {};
    if (width >= 1 && height >= 1) {
        const int divisor = std::gcd(3 * width, 4 * height);
        view.squash = {4 * height / divisor, 3 * width / divisor};
    }
    follow_view();
}

void gte_ws_set_far_threshold(int depth) {
    view.far = depth;
}
int gte_ws_get_far_threshold() {
    return view.far;
}

void gte_ws_set_dome_expand(int on, int width, int height) {
    view.dome_spreads = on != 0;
    const bool wider = width > 0 && height > 0 && 3 * width > 4 * height;
    view.dome = wider ? Ratio{3 * width, 4 * height} : Ratio{};
    follow_view();
}

void gte_ws_configure_dome_sites(const uint32_t* sites, int count) {
    constexpr int MOST = 32;
    view.dome_sites.clear();
    for (int i = 0; i < std::min(count, MOST); ++i) {
        view.dome_sites.push_back(sites[i] & 0x1FFFFFFF);
    }
    std::sort(view.dome_sites.begin(), view.dome_sites.end());
}

void gte_postfx_projection_enable(int on) {
    if (published.wanted.exchange(on != 0) != (on != 0)) {
        gte_watch(GTE_WATCH_POST_EFFECTS, on);
    }
}

int gte_postfx_projection_read(GteScreenProjection* out) {
    constexpr int TRIES = 3;
    for (int i = 0; out && published.wanted && i < TRIES; ++i) {
        const uint32_t number = published.number;
        const GteScreenProjection read = {published.h, published.ofx, published.ofy};
        if (number != 0 && number % 2 == 0 && published.number == number) {
            *out = read;
            return 1;
        }
    }
    return 0;
}

uint32_t gte_projection_distance(uint32_t console) {
    return view.distance.changes() && console != 0
               ? uint32_t(std::clamp<int64_t>(view.distance.of(console), 1, 0xFFFF))
               : console;
}

void gte_projection_begin(GteProjection* p) {
    p->distance = gte_projection_distance(p->distance);
}

void gte_projection_turn(GteProjection*) {}

void gte_projection_place(GteProjection* p) {
    const int32_t ofx = int32_t(p->cpu->gte_ctrl[24]), ofy = int32_t(p->cpu->gte_ctrl[25]);
    if (published.wanted && !g_gte_replaying) {
        publish({int32_t(uint16_t(p->cpu->gte_ctrl[26])), ofx, ofy});
    }
    const bool dome = view.dome_spreads && view.dome.changes();
    if ((!view.squash.changes() && !dome) || gpu_ws_present_native_43()) {
        return;
    }
    const bool of_dome =
        std::binary_search(view.dome_sites.begin(), view.dome_sites.end(), gte_call_site(p->cpu));
    const bool is_far = p->depth >= uint32_t(std::max(view.far, 0));
    const Ratio spread = view.squash.changes() && !of_dome ? view.squash
                         : dome && is_far                  ? view.dome
                                                           : Ratio{};
    p->x = ofx + spread.of(p->x - ofx);
    p->spread[0] = spread.numerator;
    p->spread[1] = spread.denominator;
}

// The same place, worked out from the sums before anything was cut, where the console could do so.
static bool project_exactly(const GteProjection* p, int32_t* x, int32_t* y, int* kind) {
    const uint32_t* control = p->cpu->gte_ctrl;
    constexpr int OFX = 24, OFY = 25;
    const PgxpSums sums = {{p->sums[0], p->sums[1], p->sums[2]},
                           p->shift,
                           p->ir1,
                           p->ir2,
                           p->depth,
                           p->distance,
                           int32_t(control[OFX]),
                           int32_t(control[OFY]),
                           {p->spread[0], p->spread[1]}};
    double exact_x, exact_y;
    *kind = pgxp_project_precise(&sums, &exact_x, &exact_y);
    *x = int32_t(exact_x);
    *y = int32_t(exact_y);
    return *kind == 2 || (*kind == 1 && pgxp_ppp_accept(*x, *y, p->point));
}

void gte_projection_end(const GteProjection* p) {
    gpu_ws_note_gte_sxy(int16_t(p->point), int16_t(p->point >> 16));
    if (g_gte_replaying) {
        return;
    }
    constexpr int64_t limit = 0x10000000;
    int32_t x = int32_t(std::clamp(p->x, -limit, limit - 1));
    int32_t y = int32_t(std::clamp(p->y, -limit, limit - 1));
    if (g_pgxp_active) {
        int kind = 0;
        int32_t exact_x, exact_y;
        if (project_exactly(p, &exact_x, &exact_y, &kind)) {
            x = exact_x;
            y = exact_y;
        }
        pgxp_gte_push_sxy(x, y, p->depth, p->point);
        if (kind == 2) {
            pgxp_gte_mark_unclamped(float(p->sums[2] >> 12));
        }
    }
    gte_record_place(p->point, x, y, p->depth);
}
