#include "common/lib/format.h"
#include "common/protocol/dummysig/dummysig_soap.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

constexpr uint32_t digit_time = 200; // ticks until the number counts as complete

dummysig_call::dummysig_call(sig& endpoint, dummysig_call_user* user)
    : endpoint_(endpoint), user_(user), timer_(user ? *static_cast<serial*>(user) : endpoint) {}

dummysig_call::~dummysig_call() {
    for (dummysig_call_user* listener : listeners_)
        listener->withdraw(*this);
    for (dummysig_soap_call* follower : followers)
        follower->call = nullptr;
}

void dummysig_call::describe(const void* object, packet& into) {
    const auto& call = *static_cast<const dummysig_call*>(object);
    const auto text = [](bool flag) { return flag ? "true" : "false"; };
    into.put_tail(
        lib_string("dummysig_call: type %16s | call user %p | state %i | user listen %s | "
                   "channel unpause done sent %s | channel control ack %s",
                   call.endpoint_.kind_name(), call.user_, call.state_, text(call.is_offered()),
                   text(call.unpause_done_sent_), text(call.connects_on_answer_)));
}

void dummysig_call::enter(state next) {
    if (next == state_)
        return;
    endpoint_.trace("dummysig_call::change_state(0x%X) %u->%u", this, state_, next);
    state_ = next;
}

void dummysig_call::send(event e) {
    if (e.is<sig_event_call_proc, sig_event_alert, sig_event_conn, sig_event_disc, sig_event_rel>())
        timer_.stop();
    if (user_)
        user_->send_bound(std::move(e));
    else if (is_offered())
        waiting_.push_back(std::move(e));
}

void dummysig_call::handle(event& e) {
    using call = dummysig_call;
    dispatch<&call::on_fax_send, &call::on_dtmf, &call::on_setup, &call::on_setup_ack,
             &call::on_info, &call::on_call_proc, &call::on_alert, &call::on_conn,
             &call::on_conn_ack, &call::on_disc, &call::on_rel, &call::on_facility,
             &call::on_user_info, &call::on_control>(*this, e);
}

// ---- Answering

static call_media proposal_of(packet channels) {
    return {.channels = std::move(channels),
            .command = channels_command::proposal,
            .channel = any_channel};
}

call_media dummysig_call::proposal() const {
    return proposal_of(user_->channels());
}

void dummysig_call::on_setup(sig_event_setup& e) {
    unpause_done(e.media.channels);
    if (state_ != state::idle)
        return;
    switch (endpoint_.kind()) {
    case dummysig_kind::tone:
        return answer_with_tone(e);
    case dummysig_kind::soap:
        return answer_by_clients(e);
    case dummysig_kind::webfax:
        return answer_with_fax(e);
    case dummysig_kind::announce:
    case dummysig_kind::music:
    case dummysig_kind::echo:
        return answer_with_media(e);
    }
}

void dummysig_call::answer_with_media(const sig_event_setup& setup) {
    if (user_->control_channel(setup.user_user))
        connects_on_answer_ = true;
    else
        send(sig_event_conn{.media = proposal_of({})});
    user_->connect_channel();
    enter(state::connected);
}

void dummysig_call::channel_answered() {
    if (std::exchange(connects_on_answer_, false) && user_->channel())
        send(sig_event_conn{.media = proposal()});
}

// Plays a dial tone until the first digit.
void dummysig_call::answer_with_tone(const sig_event_setup& setup) {
    user_->connect_channel();
    if (setup.cdpn || !setup.media.channel)
        return hang_up(cause_ie::of(cause_resource_unavailable));
    send(sig_event_setup_ack{.in_band_info = true, .media = proposal()});
    enter(state::dialling);
}

void dummysig_call::answer_with_fax(const sig_event_setup& setup) {
    if (!setup.media.channel)
        return user_->release(cause_ie::of(cause_facility_rejected));
    if (setup.sending_complete) {
        proceed();
    } else {
        send(sig_event_setup_ack{.in_band_info = true, .media = proposal()});
        timer_.start(digit_time);
    }
    if (!setup.user_user.empty())
        user_->control_channel(setup.user_user);
    handle_remote_control(setup.facilities);
}

void dummysig_call::answer_by_clients(const sig_event_setup& setup) {
    const auto& sessions = endpoint_.module.sessions();
    if (sessions.empty())
        return user_->release(cause_ie::of(cause_no_user_responding));
    user_->connect_channel();
    for (soap_handle_session& session : sessions)
        static_cast<dummysig_session&>(session).offer(*this, setup);
}

void dummysig_call::proceed() {
    send(sig_event_call_proc{.media = proposal(), .in_band_info = true});
}

void dummysig_call::on_info(sig_event_info& e) {
    const auto kind = endpoint_.kind();
    if (kind == dummysig_kind::tone && state_ == state::dialling)
        end(cause_resource_unavailable);
    else if (kind == dummysig_kind::webfax && timer_.running())
        e.sending_complete ? proceed() : timer_.start(digit_time);
    report({.type = "r-info",
            .cdpn = e.cdpn,
            .display = e.display,
            .signal = e.signal,
            .keypad = e.keypad});
}

// A remote-control facility from the fax sender connects the call.
void dummysig_call::handle_remote_control(const packet_list& facilities) {
    for (const event& facility : fty_packets_to_events(facilities)) {
        const auto* command = facility.as<fty_event_tarvelonics_remote_control>();
        if (!command || command->control != remote_control::connect)
            continue;
        send(sig_event_conn{.media = proposal_of({})});
        user_->connect_channel();
        enter(state::connected);
    }
}

// ---- Other events from the call layer

// Passes the other side's first media description to the channel.
void dummysig_call::unpause_done(const packet& channels) {
    serial* channel = user_->channel();
    if (channel && channels && !std::exchange(unpause_done_sent_, true))
        user_->send(*channel, channel_event_unpause_done{.channels = channels});
}

void dummysig_call::on_setup_ack(sig_event_setup_ack& e) {
    unpause_done(e.media.channels);
    report({.type = "r-setup-ack"});
}

void dummysig_call::on_call_proc(sig_event_call_proc& e) {
    unpause_done(e.media.channels);
    report({.type = "r-call-proc"});
}

void dummysig_call::on_alert(sig_event_alert& e) {
    unpause_done(e.media.channels);
    report({.type = "r-alert", .user_user = e.user_user, .facilities = e.facilities});
}

void dummysig_call::on_conn(sig_event_conn& e) {
    unpause_done(e.media.channels);
    if (state_ == state::calling)
        user_->connect_channel();
    if (endpoint_.kind() == dummysig_kind::webfax)
        user_->control_channel(ie_from_text("CONNECTED", 3, 11));
    report({.type = "r-conn", .user_user = e.user_user, .facilities = e.facilities});
}

void dummysig_call::on_conn_ack(sig_event_conn_ack&) {
    user_->connect_channel();
}

void dummysig_call::on_facility(sig_event_facility& e) {
    report({.type = "r-facility", .facilities = e.facilities});
    if (endpoint_.kind() == dummysig_kind::webfax)
        handle_remote_control(e.facilities);
}

void dummysig_call::on_user_info(sig_event_user_info& e) {
    if (!e.user_user.empty())
        user_->control_channel(e.user_user);
    report({.type = "r-user-info"});
}

// ---- Clearing

void dummysig_call::on_disc(sig_event_disc& e) {
    clear();
    report(
        {.type = "r-disc", .user_user = e.user_user, .cause = e.cause, .facilities = e.facilities});
}

void dummysig_call::on_rel(sig_event_rel& e) {
    clear();
    report({.type = "r-rel", .cause = e.cause, .facilities = e.facilities});
}

// SOAP clients clear their calls themselves.
void dummysig_call::clear() {
    const auto kind = endpoint_.kind();
    if (user_ && kind != dummysig_kind::soap &&
        (kind == dummysig_kind::webfax || state_ != state::idle))
        end(cause_normal);
}

void dummysig_call::end(uint8_t cause) {
    hang_up(cause_ie::of(cause));
    enter(state::idle);
}

void dummysig_call::hang_up(const cause_ie& cause) {
    if (!user_)
        return;
    user_->disconnect_channel();
    user_->release(cause);
}

// ---- Events of the channel

void dummysig_call::on_control(channel_event_control& e) {
    constexpr int most = 512;
    constexpr std::string_view disconnect = "DISC";
    // The bytes: length, discriminator, text.
    const std::string data = e.control.copy_head(most).str();
    if (data.size() < 2 || !data[0])
        return;
    const auto element = std::string_view(data).substr(1, static_cast<uint8_t>(data[0]));
    octets user_user(element);
    if (element.substr(1).starts_with(disconnect)) {
        user_user.erase(1, disconnect.size());
        if (user_user.size() == 1)
            user_user = {};
        send(sig_event_disc{.user_user = std::move(user_user)});
    } else if (followers.empty()) {
        send(sig_event_user_info{.user_user = std::move(user_user)});
    }
}

// Only the first client gets the fax data.
void dummysig_call::on_fax_send(ph_event_fax_send& e) {
    for (dummysig_soap_call* follower : followers)
        follower->send_fax(e.control, std::exchange(e.data, {}));
}

void dummysig_call::on_dtmf(ph_event_dtmf& e) {
    for (dummysig_soap_call* follower : followers)
        follower->send_digit(e.digit);
}

// ---- Calls of SOAP clients

void dummysig_call::report(const dummysig_call_item& item) {
    for (dummysig_soap_call* follower : followers)
        follower->notify(item);
}

void dummysig_call::place(sig_event_setup setup) {
    enter(state::calling);
    endpoint_.offer(*this, std::move(setup));
}

void dummysig_call::offer_to(dummysig_call_user& listener, event setup) {
    listeners_.push_back(&listener);
    listener.offer(*this, std::move(setup));
}

void dummysig_call::accepted_by(dummysig_call_user& user) {
    user_ = &user;
    for (dummysig_call_user* listener : std::exchange(listeners_, {}))
        listener->withdraw(*this);
    for (event& e : std::exchange(waiting_, {}))
        send(std::move(e));
    if (state_ == state::idle)
        hang_up(cause_ie::of(cause_normal));
}

void dummysig_call::refused_by(dummysig_call_user& listener, const cause_ie& cause) {
    std::erase(listeners_, &listener);
    if (is_offered())
        return;
    waiting_.clear();
    sig_event_rel rel{.cause = cause};
    on_rel(rel);
    end_if_unfollowed();
}

// Without a client, nothing is left that could answer or clear the call.
void dummysig_call::end_if_unfollowed() {
    if (!followers.empty())
        return;
    if (!user_ && !is_offered())
        endpoint_.untaken_calls.remove(*this);
    else if (!user_ || endpoint_.kind() == dummysig_kind::soap)
        end(cause_normal);
}

} // namespace tarv_os
