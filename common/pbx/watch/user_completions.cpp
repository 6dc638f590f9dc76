#include "common/pbx/watch/user_completions.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_timer.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_forks.h"
#include "common/pbx/users/user_registrations.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// Null for a facility that changes no request.
static const std::optional<call_identifier>* request_id_in(const event& facility) {
    if (const auto* cancel = facility.as<fty_event_cc_cancel>())
        return &cancel->call_id;
    if (const auto* suspend = facility.as<fty_event_cc_suspend>())
        return &suspend->call_id;
    const auto* resume = facility.as<fty_event_cc_resume>();
    return resume ? &resume->call_id : nullptr;
}

// One request for call completion. It notifies the phone on the call that made the request or, if
// the phone has ended that call, on a new one.
class pbx_cc_monitor final : public retirable, pbx_cc_info {
public:
    MEM_CLASS(pbx_cc_monitor, "pbx_cc_monitor")

    pbx_cc_monitor(pbx_user& target, const pbx_connector_api& caller,
                   const fty_event_cc_request& request)
        : target_(target), requester_(caller.user() ? caller.user()->ref() : user_ref()),
          party_(party_of(caller.parties().own)),
          device_(caller.parties().device), news_{request.party_a, request.party_b, request.call_id,
                                                  request.call_id.has_value()},
          no_reply_(request.no_reply),
          // A caller without an address can't be called back.
          keeps_call_(request.retain_signalling || request.party_a == sig_party()),
          awaits_activity_(request.no_reply),
          settled_(
              target.pbx(), [this] { report(); }, pbx_timer::creation::at_first_start),
          expiry_(
              target.pbx(), [this] { target_.completions().remove(*this); },
              pbx_timer::creation::at_first_start) {}

    void accept(pbx_connector_api& caller) {
        use_call(caller);
        caller.xmit(sig_event_conn{.facilities = event_to_packet(facility_list(
                                       fty_event_cc_request_result{.no_reply = no_reply_}))});
    }

    // Asks the networks of the user's mobiles whether the mobiles are busy.
    void ask_mobiles() {
        std::vector<uint64_t> forks;
        for (const pbx_fork& fork : target_.forks().all())
            if (fork.mobility() && fork.is_on())
                forks.push_back(fork.id());
        for (const uint64_t id : forks) {
            pbx_fork* fork = ended_ ? nullptr : target_.forks().find(id);
            pbx_mobility_api* object = fork ? fork->mobility() : nullptr;
            if (cc_request_handle made =
                    object ? object->cc_request(*fork, *this, no_reply_) : nullptr)
                mobiles_.push_back(std::move(made));
        }
    }

    void check_availability() {
        if (ended_)
            return;
        awaits_activity_ &= !target_.calls().busy() && !any_mobile(answer::possible);
        if (step_ == step::watches && !awaits_activity_ && is_free())
            settled_.start(1); // a transfer leaves the user without a call for a moment
    }

    bool is_of(const pbx_connector_api& caller) const {
        return requester_ == caller.user() && party_ == party_of(caller.parties().own);
    }
    bool has_call() const { return call_; }

    // Applies a change that the phone makes to its request. False if it concerns another request.
    bool handle_change(const event& facility) {
        const std::optional<call_identifier>* id = request_id_in(facility);
        if (ended_ || !id || (*id && *id != news_.call_id))
            return false;
        if (facility.is<fty_event_cc_cancel>()) {
            target_.completions().remove(*this);
        } else if (facility.is<fty_event_cc_suspend>()) {
            step_ = step::suspended;
        } else {
            step_ = step::watches;
            check_availability();
        }
        return true;
    }

    void end() {
        ended_ = true;
        settled_.stop_receiving();
        expiry_.stop_receiving();
        mobiles_.clear();
        if (phone_call* call = std::exchange(call_, nullptr)) {
            pbx_connector_api& leg = *call->leg();
            call->remove();
            leg.release();
        }
    }

private:
    struct phone_call final : pbx_intercept {
        explicit phone_call(pbx_cc_monitor& monitor) : monitor(monitor) {}
        bool intercept_recv(event& e) override {
            monitor.handle_phone_event(e);
            return !e.is<sig_event_facility>();
        }
        void leg_ended(pbx_connector_api&) override { monitor.lose_call(); }

        pbx_cc_monitor& monitor;
    };

    using answer = pbx_cc_request::answer;
    enum class step : uint8_t {
        watches,
        notified,
        suspended
    }; // suspended: the phone has asked for a pause, and will resume

    void cc_changed() override { check_availability(); }

    bool any_mobile(answer answered) const {
        return std::ranges::any_of(
            mobiles_, [&](const cc_request_handle& each) { return each->answered() == answered; });
    }
    // After no reply, a mobile that hasn't been used yet doesn't matter: the user may have used
    // another phone.
    bool is_free() const {
        return !target_.calls().busy() && (no_reply_ || !any_mobile(answer::accepted));
    }

    void report() {
        if (step_ != step::watches || !is_free())
            return;
        step_ = step::notified;
        call_ ? call_->leg()->xmit_fty(news_) : call_phone();
    }

    // ---- The phone that made the request

    void use_call(pbx_connector_api& leg) {
        phone_call& made = leg.intercepts().make<phone_call>(*this);
        call_ = made.leg() ? &made : nullptr;
    }

    // The target's number as the phone has dialled it. Another PBX converts the number of a caller
    // for its user, so it gets the number that is valid here.
    party_number calling_number() const {
        return target_.pbx().peers().is_pbx(*requester_)
                   ? user_seen_by(target_, &*requester_).number
                   : news_.party_b.number;
    }

    void call_phone() {
        const pbx_registration* phone =
            requester_ ? requester_->registrations().find_device(device_) : nullptr;
        pbx_connector_api* leg =
            phone ? target_.pbx().router().api_call(*phone,
                                                    {.cgpn = calling_number(),
                                                     .cdpn = party_.number,
                                                     .sending_complete = true,
                                                     .source_email = news_.party_b.name,
                                                     .dest_email = party_.name},
                                                    facility_list(news_))
                  : nullptr;
        leg ? use_call(*leg) : target_.completions().remove(*this);
    }

    void handle_phone_event(event& e) {
        if (const packet_list* carried = sig_facilities_of(e))
            for (const event& facility : fty_packets_to_events(*carried))
                handle_change(facility);
        if (e.is<sig_event_conn>() && call_) // the phone has been notified
            call_->leg()->release();
    }

    void lose_call() {
        // The phone may be gone for good, and would never cancel its request.
        constexpr uint32_t longest_wait = 3600 * ticks_per_second;
        call_ = nullptr;
        if (keeps_call_ || step_ == step::notified)
            target_.completions().remove(*this);
        else if (!ended_)
            expiry_.start(longest_wait);
    }

    pbx_user& target_;
    const user_ref requester_;
    const sig_party party_;
    const std::string device_;
    const fty_event_cc_exec_possible news_;
    const bool no_reply_;
    const bool keeps_call_;
    bool awaits_activity_; // a user who didn't answer must use a phone first
    step step_ = step::watches;
    bool ended_ = false;
    phone_call* call_ = nullptr;
    std::vector<cc_request_handle> mobiles_;
    pbx_timer settled_;
    pbx_timer expiry_;
};

// ---- All requests for one user

user_completions::user_completions(pbx_user& user) : user_(user) {}

user_completions::~user_completions() {
    end();
}

void user_completions::end() {
    while (!monitors_.empty())
        remove(*monitors_.front());
}

void user_completions::remove(pbx_cc_monitor& ended) {
    const auto found = std::ranges::find(monitors_, &ended, &std::unique_ptr<pbx_cc_monitor>::get);
    if (found == monitors_.end())
        return;
    std::unique_ptr<pbx_cc_monitor> owned = std::move(*found);
    monitors_.erase(found);
    owned->end();
    retire(std::move(owned));
}

void user_completions::check_availability() {
    for (const auto& monitor : monitors_)
        monitor->check_availability();
}

bool user_completions::are_concerned(const routed_setup& routed) {
    return !routed.setup.media.channel &&
           std::ranges::any_of(routed.facilities, [](const event& facility) {
               return facility.is<fty_event_cc_request>() || request_id_in(facility);
           });
}

std::vector<pbx_cc_monitor*> user_completions::requests_of(const pbx_connector_api& caller) const {
    std::vector<pbx_cc_monitor*> found;
    for (const auto& monitor : monitors_)
        if (monitor->is_of(caller))
            found.push_back(monitor.get());
    return found;
}

bool user_completions::change_request(const pbx_connector_api& caller, const routed_setup& routed) {
    const auto change = std::ranges::find_if(routed.facilities, request_id_in);
    bool known = false;
    if (change != routed.facilities.end())
        for (pbx_cc_monitor* monitor : requests_of(caller))
            known |= monitor->handle_change(*change);
    return known;
}

route_result user_completions::add_request(pbx_connector_api& caller, const routed_setup& routed) {
    const auto* request = find_facility<fty_event_cc_request>(routed.facilities);
    if (!request) // a change of an unknown request
        return route_result::refused(cause_facility_rejected);
    if (user_.ending())
        return route_result::refused(cause_subscriber_absent);
    for (pbx_cc_monitor* former : requests_of(caller))
        if (!former->has_call())
            remove(*former);
    pbx_cc_monitor& made =
        *monitors_.emplace_back(std::make_unique<pbx_cc_monitor>(user_, caller, *request));
    made.accept(caller);
    // A forked request is itself about another user's mobile, so no further mobiles are asked.
    if (!find_facility<fty_event_forked>(routed.facilities))
        made.ask_mobiles();
    made.check_availability();
    return route_result::placed();
}

} // namespace tarv_os
