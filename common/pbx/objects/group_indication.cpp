// Shows a user's phones the calls of the other members of a group (H.450.5). Each phone gets a call
// without media, which lasts for as long as there is something to show.
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_object.h"
#include "common/pbx/users/user_registrations.h"
#include "common/voip/fty_event.h"

#include <deque>

namespace tarv_os {

namespace {

class pbx_group_indication;

// Watches one leg of a member, and is owned by that leg.
class pbx_gi_call final : public pbx_intercept {
public:
    MEM_CLASS(pbx_gi_call, "pbx_gi_call")

    pbx_gi_call(pbx_group_indication& owner, const pbx_connector_api& leg, const leg_start& start,
                party_number diverting)
        : owner_(owner), call_id_(leg.ids().call), diverting_(std::move(diverting)),
          announced_(start.to_endpoint || (start.setup && start.setup->sending_complete)),
          inbound_(start.to_endpoint), party_(leg.parties().remote.number) {}

    const call_identifier& call_id() const { return call_id_; }
    // Doesn't set `member`. The leg must still exist.
    fty_event_cp_group_indication_on indication() const;

private:
    void new_state(uint16_t flags, const char* message, bool repeat) override;
    void outside_party_changed() override;
    void leg_ended(pbx_connector_api& ended) override;
    bool follow_party(uint16_t state);
    bool follow_line(uint16_t state);
    bool changes_party();
    uint32_t call_type() const;

    pbx_group_indication& owner_;
    const call_identifier call_id_;
    const party_number diverting_;
    uint16_t last_state_ = 0;
    bool alerting_ = false;
    bool announced_; // the phones know the called party
    bool inbound_;
    party_number party_; // the other party's number, as last shown
};

// The call to one phone. Owned by its leg, once there is one.
class pbx_gi_send final : public pbx_intercept {
public:
    MEM_CLASS(pbx_gi_send, "pbx_gi_send")

    pbx_gi_send(pbx_group_indication& owner, context_t phone, std::deque<event> pending)
        : owner_(owner), phone_(phone), pending_(std::move(pending)) {}

    void send(event facility);
    bool is_open() const { return state_ == state::open; }
    void close();

private:
    enum class state : uint8_t { calling, open, closed };

    bool intercept_recv(event& e) override;
    void leg_ended(pbx_connector_api&) override;

    pbx_group_indication& owner_;
    const context_t phone_;
    state state_ = state::calling;
    std::deque<event> pending_; // sent when the phone has answered this call or the next one
};

// Sending may end legs, registrations and this object, so loops run over copies.
class pbx_group_indication final : public retirable,
                                   pbx_group_connector_info,
                                   pbx_registration_info {
public:
    MEM_CLASS(pbx_group_indication, "pbx_group_indication")

    pbx_group_indication(pbx_user& user, std::string_view group) : user_(user), group_(group) {}

    void start();
    void stop();

    const pbx_user& user() const { return user_; }
    bool has_calls() const { return !calls_.empty(); }
    size_t most_pending() const { return 1000 + 4 * calls_.size(); }
    void indicate_on(const pbx_gi_call& call);
    void indicate_off(const pbx_gi_call& call);
    void end_call(const pbx_connector_api& leg);
    void send_ended(context_t phone, std::deque<event> unsent);
    void show_calls(context_t phone);

private:
    void group_connector_added(pbx_connector_api& leg, const leg_start& start) override;
    void group_connector_deleted(pbx_connector_api& leg) override { end_call(leg); }
    void reg_added(pbx_registration& phone) override;
    // Calls to phones keep only the registration's reference.
    void reg_deleted(pbx_registration&) override {}

    // Null when the phone's registration has ended.
    pbx_registration* registration_of(context_t phone) const;
    party_number diverting_number(const pbx_connector_api& leg, const leg_start& start) const;
    void indicate_on(const pbx_gi_call& call, const pbx_registration& phone);
    void send(const pbx_registration& phone, event facility);
    void call_phone(const pbx_registration& phone, std::deque<event> facilities);

    pbx_user& user_;
    const std::string group_;
    std::map<uint32_t, pbx_gi_call*> calls_; // the keys are the ids of the legs
    // The keys are the references of the phones' registrations.
    std::map<context_t, pbx_gi_send*> sends_;
};

template <class Map>
auto values_now_in(const Map& map) {
    std::vector<typename Map::mapped_type> values;
    for (const auto& [key, value] : map)
        values.push_back(value);
    return values;
}

// ---- A member's call

constexpr uint16_t gi_state(call_state code, uint16_t flags = 0) {
    return static_cast<uint16_t>(code) | flags;
}

uint32_t pbx_gi_call::call_type() const {
    using shown = fty_event_cp_group_indication_on;
    if (leg()->marks().indication)
        return leg()->marks().indication;
    return leg()->state().is_parked() ? shown::parked_call
           : alerting_                ? shown::alerting_call
                                      : shown::other_call;
}

fty_event_cp_group_indication_on pbx_gi_call::indication() const {
    const pbx_connector_api& shown = *leg();
    const pbx_user* viewer = &owner_.user();
    const int32_t line = shown.marks().line_index;
    const sig_party party = line == -1 ? party_of(remote_seen_by(shown, viewer))
                                       : sig_party{address_seen_by(shown, viewer).number};
    // A leg is reported just before its setup passes, when it has no state yet. SIP would show such
    // a call as terminated.
    const uint16_t state =
        shown.state().is(call_state::idle)
            ? gi_state(call_state::calling, inbound_ ? call_flag::to_endpoint : 0)
            : shown.state().call_flags();
    return {
        .call_id = call_id_,
        .call_type = call_type(),
        .parked_calling = party.number.is_restricted() ? sig_party() : party,
        .parked_to_alerting = {user_seen_by(*shown.user(), viewer).number,
                               shown.pbx().settings().with_domain(shown.user()->address().h323)},
        .parked_to_alerting_ext = {diverting_},
        .park_position = static_cast<uint32_t>(line),
        .inbound_call = inbound_,
        .sig_call_state = state};
}

void pbx_gi_call::new_state(uint16_t, const char*, bool repeat) {
    const uint16_t state = leg()->state().word();
    const bool is_line = leg()->marks().line_index != -1;
    const bool has_new_party = !is_line && changes_party(); // a line's lamp shows no other party
    const bool has_new_state = std::exchange(last_state_, state) != state;
    if (has_new_state && (is_line ? follow_line(state) : follow_party(state))) {
        if (!is_line)
            owner_.indicate_off(*this);
        owner_.indicate_on(*this);
    } else {
        repeat |= has_new_party;
    }
    if (repeat)
        owner_.indicate_on(*this);
}

void pbx_gi_call::outside_party_changed() {
    if (leg()->marks().line_index != -1) // the lamp of a trunk's line shows this party
        owner_.indicate_on(*this);
}

// These functions return true if the phones must be notified of the state.
bool pbx_gi_call::follow_party(uint16_t state) {
    if (state >= gi_state(call_state::complete) && state <= gi_state(call_state::connected))
        return !std::exchange(announced_, true);
    const call_state next = alerting_ ? call_state::connected : call_state::alerting;
    if (state != gi_state(next, call_flag::to_endpoint))
        return false;
    alerting_ = !alerting_;
    inbound_ = true;
    return true;
}

bool pbx_gi_call::follow_line(uint16_t state) {
    const bool rings = state == gi_state(call_state::alerting);
    if (rings ? alerting_ : state != gi_state(call_state::connected))
        return false;
    alerting_ = rings;
    inbound_ = false;
    return true;
}

// True after a transfer, or if another user than the called one has answered. Otherwise the number
// of a called party only changes its form.
bool pbx_gi_call::changes_party() {
    const party_number& party = leg()->parties().remote.number;
    return !leg()->state().has_called_party() && std::exchange(party_, party) != party;
}

void pbx_gi_call::leg_ended(pbx_connector_api& ended) {
    owner_.end_call(ended);
}

// ---- The call to a phone

void pbx_gi_send::send(event facility) {
    if (is_open())
        return leg()->xmit_fty(std::move(facility));
    pending_.push_back(std::move(facility));
    if (pending_.size() < owner_.most_pending() || state_ != state::calling || !leg())
        return;
    pending_.clear(); // the next call to the phone reports the calls that still exist
    state_ = state::closed;
    leg()->release();
    owner_.show_calls(phone_);
}

void pbx_gi_send::close() {
    if (leg() && std::exchange(state_, state::closed) != state::closed)
        leg()->xmit(sig_event_disc{});
}

bool pbx_gi_send::intercept_recv(event& e) {
    if (!e.is<sig_event_conn>() || state_ != state::calling)
        return true;
    while (leg() && !pending_.empty()) {
        event oldest = std::move(pending_.front());
        pending_.pop_front();
        leg()->xmit_fty(std::move(oldest));
    }
    if (state_ == state::calling)
        state_ = state::open;
    if (!owner_.has_calls())
        close();
    return true;
}

// If the phone has refused the call, the waiting facilities are dropped. Otherwise the phone is
// called again for them.
void pbx_gi_send::leg_ended(pbx_connector_api&) {
    if (state_ == state::calling)
        pending_.clear();
    owner_.send_ended(phone_, std::exchange(pending_, {}));
}

// ---- The group indication

void pbx_group_indication::start() {
    // Observe registrations before calls: otherwise phones would get each call twice.
    user_.registrations().add_info(*this);
    user_.peers().add_group_connector_info(*this);
}

void pbx_group_indication::stop() {
    pbx_group_connector_info::stop_observing();
    pbx_registration_info::stop_observing();
    while (!calls_.empty()) {
        pbx_gi_call& call = *calls_.extract(calls_.begin()).mapped();
        call.remove();
        indicate_off(call);
    }
    while (!sends_.empty()) {
        pbx_gi_send& send = *sends_.extract(sends_.begin()).mapped();
        send.close();
        send.remove();
    }
}

void pbx_group_indication::group_connector_added(pbx_connector_api& leg, const leg_start& start) {
    const pbx_user* user = leg.user();
    if (!user || leg.ended() || !leg.marks().has_media || calls_.contains(leg.id()))
        return;
    const bool is_own_call = user == &user_ && !leg.state().is_parked();
    if (is_own_call || !std::ranges::count(user->peers().group_names(), group_))
        return;
    auto& call =
        leg.intercepts().make<pbx_gi_call>(*this, leg, start, diverting_number(leg, start));
    calls_[leg.id()] = &call;
    indicate_on(call);
}

party_number pbx_group_indication::diverting_number(const pbx_connector_api& leg,
                                                    const leg_start& start) const {
    party_number last;
    for (const event& facility : start.facilities ? *start.facilities : leg.setup().facilities)
        if (const auto* diverted = facility.as<fty_event_diverting_leg2>())
            last = diverted->diverting.number;
    return is_withheld(leg.pbx(), last) ? party_number() : number_seen_by(leg, last, &user_);
}

void pbx_group_indication::end_call(const pbx_connector_api& leg) {
    const auto known = calls_.extract(leg.id());
    if (!known)
        return;
    known.mapped()->remove();
    indicate_off(*known.mapped());
    // Phones identify a call by its id, so this has also ended the display of its other legs.
    for (const pbx_gi_call* other : values_now_in(calls_))
        if (other->call_id() == known.mapped()->call_id() && other->leg() &&
            !other->leg()->released())
            indicate_on(*other);
    for (pbx_gi_send* send : values_now_in(sends_))
        if (calls_.empty() && send->is_open())
            send->close();
}

pbx_registration* pbx_group_indication::registration_of(context_t phone) const {
    const std::vector<pbx_registration*> all = user_.registrations().all();
    const auto found = std::ranges::find(all, phone, &pbx_registration::reference);
    return found == all.end() ? nullptr : *found;
}

void pbx_group_indication::reg_added(pbx_registration& phone) {
    for (const pbx_gi_call* call : values_now_in(calls_))
        indicate_on(*call, phone);
}

void pbx_group_indication::indicate_on(const pbx_gi_call& call) {
    for (const pbx_registration* phone : user_.registrations().all())
        indicate_on(call, *phone);
}

void pbx_group_indication::indicate_on(const pbx_gi_call& call, const pbx_registration& phone) {
    if (!call.leg() || !call.leg()->user())
        return;
    fty_event_cp_group_indication_on on = call.indication();
    on.member = party_of(user_.address());
    send(phone, std::move(on));
}

void pbx_group_indication::indicate_off(const pbx_gi_call& call) {
    for (const pbx_registration* phone : user_.registrations().all())
        send(*phone, fty_event_cp_group_indication_off{.call_id = call.call_id(),
                                                       .member = party_of(user_.address())});
}

void pbx_group_indication::send(const pbx_registration& phone, event facility) {
    if (retired() || phone.retired() || !phone.endpoint().wants_group_indications())
        return;
    if (const auto known = sends_.find(phone.reference()); known != sends_.end())
        return known->second->send(std::move(facility));
    std::deque<event> first;
    first.push_back(std::move(facility));
    call_phone(phone, std::move(first));
}

// Sends the first facility in the setup, the others after the answer.
void pbx_group_indication::call_phone(const pbx_registration& phone, std::deque<event> facilities) {
    std::vector<event> in_setup;
    in_setup.push_back(std::move(facilities.front()));
    facilities.pop_front();
    auto send = std::make_unique<pbx_gi_send>(*this, phone.reference(), std::move(facilities));
    sends_[phone.reference()] = send.get();

    sig_event_setup setup;
    setup.sending_complete = true;
    setup.media = {};
    setup.media.channel = 0;
    pbx_connector_api* leg =
        user_.pbx().router().api_call(phone, std::move(setup), std::move(in_setup));
    if (leg && !retired())
        return leg->intercepts().add(std::move(send));
    sends_.erase(phone.reference());
    retire(std::move(send));
    if (leg)
        leg->release();
}

void pbx_group_indication::send_ended(context_t reference, std::deque<event> unsent) {
    if (!sends_.erase(reference) || unsent.empty())
        return;
    if (const pbx_registration* phone = registration_of(reference))
        call_phone(*phone, std::move(unsent));
}

void pbx_group_indication::show_calls(context_t reference) {
    if (pbx_registration* phone = registration_of(reference))
        reg_added(*phone);
}

// Owned by the user, who may delete it while the indication is running.
class group_indication_handle final : public pbx_gi {
public:
    group_indication_handle(pbx_user& user, std::string_view group)
        : indication_(std::make_unique<pbx_group_indication>(user, group)) {}
    ~group_indication_handle() override {
        indication_->stop();
        retire(std::move(indication_));
    }

    static std::unique_ptr<pbx_gi> make(pbx_user& user, std::string_view group) {
        return std::make_unique<group_indication_handle>(user, group);
    }

private:
    void start() override { indication_->start(); }

    std::unique_ptr<pbx_group_indication> indication_;
};

[[maybe_unused]] const pbx_gi::maker group_indication_maker = pbx_gi::create =
    group_indication_handle::make;

} // namespace

} // namespace tarv_os
