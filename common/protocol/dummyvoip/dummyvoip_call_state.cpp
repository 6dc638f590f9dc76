#include "common/os/debug.h"
#include "common/protocol/dummyvoip/dummyvoip.h"

namespace tarv_os {

constexpr uint32_t disconnect_time = 3 * ticks_per_second;

dummyvoip_call_state::dummyvoip_call_state(dummyvoip_signaling& line, dummyvoip_call_user* user)
    : serial("DUMMYVOIP-CALL", 0, false, line.owner()), line_(line), user_(user) {
    ++line_.call_states;
}

dummyvoip_call_state::~dummyvoip_call_state() {
    watch("_dummyvoip_call_state");
    --line_.call_states;
    if (transferred_)
        transferred_->replacement_ = nullptr;
    if (replacement_)
        replacement_->transferred_ = nullptr;
}

uint32_t dummyvoip_call_state::order() const {
    return user_->order;
}

dummyvoip_channel* dummyvoip_call_state::channel() const {
    return user_ ? user_->channel() : nullptr;
}

void dummyvoip_call_state::enter(state next) {
    if (in_tree())
        line_.connected.get(*this);
    state_ = next;
    if (state_ == state::connected)
        line_.connected.put(*this);
}

void dummyvoip_call_state::release(const cause_ie& cause) {
    if (user_)
        return user_->release(cause);
    end_cause_ = cause;
    line_.withdraw(*this);
}

void dummyvoip_call_state::serial_timeout(context_t) {
    if (state_ != state::disconnecting)
        return;
    enter(state::released);
    release({});
}

// ---- Events from the call layer

void dummyvoip_call_state::on(sig_event_setup& e) {
    if (state_ != state::idle)
        return;
    if (e.conf_id)
        user_->conf_id = *e.conf_id;
    user_->call_id = kernel::create_guid();
    if (!channel())
        return release(cause_ie::of(cause_incompatible_destination));

    media = std::make_unique<dummyvoip_media_channel>(line_, *this);
    unanswered_ = std::move(e.media);
    for (const event& facility : fty_packets_to_events(e.facilities))
        if (const auto* command = facility.as<fty_event_tarvelonics_remote_control>())
            remote_control(*command);
    if (state_ != state::idle)
        return line_.hold_connected();

    user_->send_bound(sig_event_alert{.media = {.channel = media->number()}});
    if (line_.call_states == 1)
        media->alert_on();
    enter(state::ringing);
}

void dummyvoip_call_state::on(sig_event_call_proc&) {
    end_transfer();
}

void dummyvoip_call_state::on(sig_event_alert& e) {
    end_transfer();
    media_from_user(e.media);
    if (media && !media->selected())
        media->tone_on(tone::line_ringback);
}

void dummyvoip_call_state::on(sig_event_conn& e) {
    end_transfer();
    media_from_user(e.media);
    enter(state::connected);
    if (media)
        media->tone_off();
}

void dummyvoip_call_state::on(sig_event_channels& e) {
    media_from_user(e.media);
}

void dummyvoip_call_state::on(sig_event_disc&) {
    if (media) {
        media->alert_off();
        media->tone_on(tone::busy);
    }
    if (state_ == state::connected)
        timer_.start(disconnect_time);
    if (state_ != state::idle && state_ != state::released)
        enter(state::disconnecting);
}

void dummyvoip_call_state::on(sig_event_rel& e) {
    if (media)
        media->alert_off();
    release(e.cause);
}

void dummyvoip_call_state::on(sig_event_facility& e) {
    for (const event& facility : fty_packets_to_events(e.facilities)) {
        if (const auto* command = facility.as<fty_event_tarvelonics_remote_control>())
            remote_control(*command);
        else if (const auto* target = facility.as<fty_event_ct_initiate>())
            line_.transfer(*this, *target);
    }
}

// ---- Remote control

void dummyvoip_call_state::remote_control(const fty_event_tarvelonics_remote_control& command) {
    if (command.control == remote_control::connect)
        answer();
    else if (command.control == remote_control::dtmf_digit && media)
        media->dtmf(command.digit);
}

void dummyvoip_call_state::answer() {
    if (media && (state_ == state::idle || state_ == state::ringing)) {
        media_from_user(unanswered_);
        media->alert_off();
        postponed_ = sig_event_conn{.media = {.channel = any_channel}};
        if (line_answer_.command != channels_command::none || !media->media_requested())
            send_postponed(std::exchange(line_answer_, {}));
        enter(state::connected);
    }
    line_.hold_connected(this);
}

// ---- Media

void dummyvoip_call_state::media_from_user(call_media& described) {
    if (!media || !channel())
        return;
    channel()->choose_mode(described.channels);
    if (channel()->negotiates())
        media->media_from_user(described.command, std::move(described.channels));
}

void dummyvoip_call_state::media_from_line(channels_command command, packet channels) {
    call_media answer{
        .channels = std::move(channels), .command = command, .channel = media->number()};
    if (postponed_)
        send_postponed(std::move(answer));
    else if (state_ > state::ringing)
        user_->send_bound(sig_event_channels{.media = std::move(answer)});
    else
        line_answer_ = std::move(answer);
}

void dummyvoip_call_state::send_postponed(call_media answer) {
    event e = std::exchange(postponed_, {});
    auto* setup = e.as<sig_event_setup>();
    call_media& described = setup ? setup->media : e.as<sig_event_conn>()->media;
    described.channels = std::move(answer.channels);
    described.command = answer.command;
    if (setup)
        line_.offer(*this, std::move(e));
    else
        user_->send_bound(std::move(e));
}

// ---- Transfer: the line calls the target, and offers that call to the call layer

void dummyvoip_call_state::call_from_line(dummyvoip_call_state& transferred,
                                          const fty_event_ct_initiate& target) {
    if (transferred.replacement_)
        transferred.replacement_->transferred_ = nullptr;
    transferred.replacement_ = this;
    transferred_ = &transferred;

    media = std::make_unique<dummyvoip_media_channel>(line_, *this);
    media->request_media(channels_command::request, {});
    call& listener = *line_.listener();
    listener.call_id = call_id_ = kernel::create_guid();
    listener.conf_id = conf_id_ = kernel::create_guid();
    sig_event_setup setup{
        .sending_complete = true,
        .dest_email = target.name,
        .conf_id = conf_id_,
        .call_id = call_id_,
        .media = {.command = channels_command::proposal, .channel = media->number()}};
    setup.set_called(target.rerouting);
    postponed_ = std::move(setup);
    enter(state::calling);
}

void dummyvoip_call_state::accepted_by(dummyvoip_call_user& user) {
    user_ = &user;
    user.call_id = call_id_;
    user.conf_id = conf_id_;
    user.send_bound(sig_event_accept_complete{});
    if (end_cause_)
        release(*end_cause_);
}

void dummyvoip_call_state::end_transfer() {
    dummyvoip_call_state* ending = std::exchange(transferred_, nullptr);
    if (!ending)
        return;
    ending->replacement_ = nullptr;
    if (ending->media)
        ending->media->alert_off();
    ending->release({});
}

} // namespace tarv_os
