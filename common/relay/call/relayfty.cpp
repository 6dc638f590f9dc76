#include "common/relay/call/relayfty.h"

#include "common/lib/crypto/hmac.h"
#include "common/os/vars.h"
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"

namespace tarv_os {

namespace {

// The feature codes of phones at a port. These phones have no display. The PIN and the settings are
// stored as variables, with the id of the registration as their module.
class relayfty_ep final : public dtmffty_ep {
public:
    MEM_CLASS(relayfty_ep, "relayfty_ep")

    relayfty_ep(dtmffty_cfg& cfg, relay_context& relay, const id8& id, forwards where)
        : dtmffty_ep(cfg, where, facility_encoding::pass), relay_(relay), id_(id) {}

    gk_interface* interface() const { return relay_.interfaces.find(id_); }

private:
    dtmffty_call& create_call() override {
        return hook_features(*this,
                             relay_.calls.create(relay_, relay_entity::use::application).outgoing);
    }
    bool check_pin(std::string_view digits) override {
        const auto pin = read("PIN");
        return !pin || same_secret(byte_view(pin->value), digits);
    }
    void set_pin(std::string_view digits) override { write("PIN", digits, vars_type::password); }
    std::string read_state() override {
        constexpr size_t max_state = 255;
        const auto state = read("FC");
        return std::string(state ? state->str().substr(0, max_state) : "");
    }
    void write_state(std::string_view state) override { write("FC", state, vars_type::text); }
    void show_text(indication, std::string_view) override {}
    void indicate(indication, indicated) override {}
    void clear_indication(indication) override {}

    std::optional<vars_record> read(const char* name) const {
        return the_vars ? the_vars->read(lib_string("%I", id_).c_str(), name) : std::nullopt;
    }
    void write(const char* name, std::string_view value, vars_type type) const {
        if (the_vars)
            the_vars->create(lib_string("%I", id_).c_str(), name, -1, value, type);
    }

    relay_context& relay_;
    const id8 id_;
};

modular_handler_of<relayfty> relayfty_handler("relayfty");

} // namespace

bool relayfty::cmd(bool is_new, arguments) {
    static constexpr const char* not_for_ports[] = {"/logout", "!", "/suri", "!", "/suria", "!"};
    if (is_new)
        configure(configured::again, not_for_ports);
    return true;
}

std::unique_ptr<dtmffty_ep> relayfty::create_endpoint(relay_context& relay,
                                                      const gk_interface& of) {
    using forwards = dtmffty_ep::forwards;
    const bool on_sip = of.sig()->get_prot() == voip_protocol::sip;
    return std::make_unique<relayfty_ep>(*this, relay, of.id(),
                                         on_sip ? forwards::locally : forwards::in_network);
}

// ---- A call

relayfty_call& hook_features(dtmffty_ep& endpoint, relay_connector& leg) {
    return *new relayfty_call(endpoint, leg);
}

relayfty_call::relayfty_call(dtmffty_ep& endpoint, relay_connector& leg)
    : dtmffty_call(endpoint, leg.entity.id) {
    move_to(leg);
}

void relayfty_call::move_to(relay_connector& leg) {
    if (leg_ && leg_->hook == this)
        leg_->hook = {};
    leg.hook = this;
    hook_into(leg);
}

gk_interface* relayfty_call::interface() const {
    return endpoint() ? static_cast<relayfty_ep*>(endpoint())->interface() : nullptr;
}

void relayfty_call::ended() {
    relay_connector* const leg = std::exchange(leg_, {});
    if (!leg || leg->hook != this)
        return;
    leg->hook = {};
    release_if_idle(leg->entity);
}

void relayfty_call::network_setup(sig_event_setup& setup, const std::vector<event>& request) {
    if (!leg_)
        return;
    relay_entity& call = leg_->entity;
    gk_interface* const to = interface();
    call.request.channel = setup.media.channel;
    if (to && call.outgoing.at.id == id8())
        call.outgoing.at = to->for_leg();
    // Another line or a new party after a transfer mustn't see the number, either.
    if (call.incoming.remote && setup.cgpn.is_restricted()) {
        call.incoming.remote.set_restricted(true);
        call.routing.set_calling(call.incoming.remote);
    }
    if (!to || !make_call(call, *to, to->call_options(), setup))
        return refuse_unrouted(call);
    if (setup.facilities.empty())
        setup.facilities = encode_network_facility(request);
    if (std::exchange(call.incoming.paused, false))
        call.unpause_both();
}

void relayfty_call::user_setup(sig_event_setup setup, const std::vector<event>&) {
    gk_interface* const from = interface();
    if (!leg_)
        return;
    relay_entity& call = leg_->entity;
    if (!from)
        return refuse_unrouted(call);
    if (call.incoming.at.id == id8()) { // in a recall, there is no calling leg yet
        move_to(call.incoming);
        call.incoming.at = from->for_leg();
        call.request.channel = setup.media.channel;
        call.progress.dial();
    }
    route_setup(call, *from, std::move(setup));
}

void relayfty_call::send_network(event e) {
    if (leg_)
        leg_->send(std::move(e));
}

void relayfty_call::send_user(event e) {
    if (!leg_ || (leg_is_releasing_ && e.is<sig_event_rel>()))
        return;
    // A picked-up call wasn't routed, so only its answer names the party for the call record.
    if (const auto* conn = e.as<sig_event_conn>(); conn && conn->cn && !leg_->remote)
        leg_->remote = map_at(*leg_, map_direction::in, number_role::calling, conn->cn);
    handle_leg_event(*leg_, e);
}

void relayfty_call::leg_released(event release) {
    leg_is_releasing_ = true;
    peer_event(std::move(release));
    leg_is_releasing_ = false;
}

std::vector<event> relayfty_call::decode_network_facility(const packet_list& packets) {
    return leg_ && leg_->facilities() ? leg_->facilities()->decode_list(packets)
                                      : std::vector<event>();
}

packet_list relayfty_call::encode_network_facility(const std::vector<event>& facilities) {
    return leg_ && leg_->facilities() ? leg_->facilities()->encode_list(facilities) : packet_list();
}

// Exchanges the hooked legs of two calls.
void relayfty_call::join(dtmffty_call& other) {
    auto& theirs = static_cast<relayfty_call&>(other);
    relay_connector *const here = leg_, *const there = theirs.leg_;
    if (!here || !there)
        return;
    here->hook = &theirs;
    there->hook = this;
    here->exchange_party(*there);
    for (relay_entity* call : {&here->entity, &there->entity}) {
        if (call->incoming.channel() && call->outgoing.channel())
            call->unpause_both();
        release_if_idle(*call); // the other leg may have ended meanwhile
    }
}

void relayfty_call::swap_sides() {
    if (!leg_)
        return;
    relay_entity& call = leg_->entity;
    call.incoming.exchange_party(call.outgoing);
    call.incoming.paused = true;
}

} // namespace tarv_os
