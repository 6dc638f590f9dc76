// The cost of an H.450 APDU on an entity that has already handled 100,000 others.
#include "common/protocol/h323/h450/h450_entity.h"
#include "common/voip/fty_event.h"
#include "test/bench/ratio.h"

using namespace tarv_os;

namespace {

// Two H.450 entities. Each exchange has one invoke that gets a result, and one that gets none.
class entity_pair {
public:
    bool exchange() {
        return b_->decode(a_->encode(fty_event_im_message{.message = "hello"})) &&
               b_->decode(a_->encode(fty_event_remote_hold{})) &&
               a_->decode(b_->encode(fty_event_remote_hold_result{}));
    }

private:
    serial user_{"USER"};
    std::unique_ptr<h450_entity> a_{new h450_entity(user_, 0, 0, "A", false)},
        b_{new h450_entity(user_, 0, 0, "B", false)};
};

void h450_apdu_after_many(benchmark::State& state) {
    entity_pair used;
    used.exchange();
    const double heap = heap_in_use();
    for (int i = 0; i < 100000; ++i)
        used.exchange();
    if (!used.exchange())
        return limit_is_broken(state, "an APDU was lost");
    if (heap_in_use() > heap + 4096)
        return limit_is_broken(state, "APDUs leave memory behind");
    compare_costs(
        state, 1.2, [&] { used.exchange(); }, [] { entity_pair().exchange(); });
}
RATIO_BENCHMARK(h450_apdu_after_many);

} // namespace
