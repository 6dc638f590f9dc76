#include "common/pbx/routing/automatic/pbx_automatic_call.h"

#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/transfer.h"

namespace tarv_os {

// The calling leg of one wake-up order, for all attempts to reach the user.
class pbx_automatic_call final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_automatic_call, "pbx_automatic_call")

    pbx_automatic_call(pbx_user& user, const sig_party& target, uint32_t retries)
        : pbx_connector_api(user.pbx()), target_(target), retries_(retries),
          timer_(user.pbx(), [this] { on_timeout(); }) {
        parties().own.number = target.number;
        parties().own.h323 = target.name;
        marks().has_media = true;
        marks().calling_number_given = true;
        owner().set(user);
        intercepts().make<refusal_catcher>();
    }

    void ring() {
        ringing_ =
            user() &&
            call_attempt::begin(*this, routed_setup::of_party_at(*this)).call_phones(*user());
        if (!ringing_)
            return unanswered();
        if (!ended())
            timer_.start(ring_ticks);
    }

private:
    // A refusal by the phones ends only the current attempt.
    struct refusal_catcher final : pbx_intercept {
        bool intercept_xmit(event& e) override {
            auto& call = static_cast<pbx_automatic_call&>(*leg());
            if (!e.is<sig_event_rel>() || !call.ringing_ || call.links().far_leg() ||
                !call.user() || call.user()->ending())
                return true;
            call.unanswered();
            return false;
        }
    };

    static constexpr uint32_t ring_ticks = 60 * ticks_per_second;
    static constexpr uint32_t pause_ticks = 10 * ticks_per_second;

    void on_xmit(event& e) override {
        if (e.is<sig_event_conn>())
            answered();
        else if (e.is<sig_event_rel>())
            ringing_ ? end() : stop(); // redirect() releases an answered call
    }

    void answered() {
        ringing_ = false;
        pbx_connector_api* woken = links().peer();
        if (woken && user()) {
            woken->media().unjoin();
            woken->media().set_needs_new_media(false); // nobody has answered the phone's offer yet
            redirect(*woken, *user(), target_);
        }
        stop();
    }

    void stop() {
        party_found(*this); // so that the other phones don't show a missed call
        end();
    }

    void on_timeout() { ringing_ ? unanswered() : ring(); }

    void unanswered() {
        ringing_ = false;
        for (pbx_connector_api* phone : links().called_legs())
            unlink_and_release(*phone);
        if (!retries_-- || ended())
            return end();
        timer_.start(pause_ticks);
    }

    void on_end() override { timer_.stop_receiving(); }

    const sig_party target_;
    uint32_t retries_;
    bool ringing_ = false;
    pbx_timer timer_;
};

void place_automatic_call(pbx_user& user, const wakeup_record& order) {
    user.pbx().legs().make<pbx_automatic_call>(user, order.target.party(), order.retry).ring();
}

} // namespace tarv_os
