#include "common/os/debug.h"
#include "common/os/module.h"
#include "common/protocol/dummyvoip/dummyvoip.h"

namespace tarv_os {

dummyvoip_signaling::dummyvoip_signaling(owners& all, const signaling_config& config,
                                         module_entity& provider)
    : signaling(config.name, 0, config.trace, &provider), voip_type(config.voip_type), all_(all) {}

dummyvoip_signaling::~dummyvoip_signaling() {
    watch("_dummyvoip_signaling");
}

void dummyvoip_signaling::serial_event(serial* sender, event& e) {
    dispatch<&dummyvoip_signaling::on_close, &dummyvoip_signaling::on_channels,
             &dummyvoip_signaling::on_unregister>(*this, e, *sender);
}

void dummyvoip_signaling::on_unregister(ras_event_unregister&, serial& sender) {
    for (dummyvoip_call_user& call : calls_)
        if (call.state())
            call.release({});
    send(sender, ras_event_unregister_confirm{});
}

// ---- Calls

call* dummyvoip_signaling::create_call(serial& user, context_t context, uint32_t, const char* name,
                                       bool trace) {
    dummyvoip_call_user& made =
        calls_.put_tail(std::make_unique<dummyvoip_call_user>(*this, ++calls_made_, name, trace));
    made.bind(user, context);
    return &made;
}

dummyvoip_call_user* dummyvoip_signaling::find(serial* call) {
    auto* found = alive_as<dummyvoip_call_user>(call);
    return found && &found->line == this ? found : nullptr;
}

void dummyvoip_signaling::on_close(serial_event_close& e, serial&) {
    if (dummyvoip_call_user* call = find(e.closing))
        calls_.remove(*call);
    delete_when_unused();
}

void dummyvoip_signaling::close() {
    closing_ = true;
    delete_when_unused();
}

void dummyvoip_signaling::delete_when_unused() {
    if (closing_ && calls_.empty())
        all_.remove(*this);
}

void dummyvoip_signaling::hold_connected(const dummyvoip_call_state* except) {
    for (dummyvoip_call_state& call : connected)
        if (&call != except)
            call.user()->send_bound(sig_event_facility{
                .facilities = packet_list({event_to_packet(fty_event_remote_hold{})})});
}

// ---- The line's channels

uint16_t dummyvoip_signaling::add_channel(dummyvoip_media_channel& channel) {
    if (free_numbers_.empty())
        free_numbers_.insert(static_cast<uint16_t>(channels_.size() + 1));
    const uint16_t number = free_numbers_.extract(free_numbers_.begin()).value();
    channels_[number] = &channel;
    return number;
}

void dummyvoip_signaling::remove_channel(uint16_t number) {
    channels_.erase(number);
    free_numbers_.insert(number);
}

void dummyvoip_signaling::on_channels(sig_event_channels& e, serial&) {
    const auto found = channels_.find(static_cast<uint16_t>(e.media.channel));
    if (found != channels_.end())
        found->second->media_from_line(e.media.command, std::move(e.media.channels));
}

// ---- Calls from the line

void dummyvoip_signaling::set_listener(dummyvoip_call_user* next) {
    if (next == listener_)
        return;
    calling_.clear(); // only the previous listener could answer them
    offered_.clear();
    dummyvoip_call_user* previous = std::exchange(listener_, next);
    if (previous && next)
        calls_.remove(*previous);
}

void dummyvoip_signaling::transfer(dummyvoip_call_state& transferred,
                                   const fty_event_ct_initiate& target) {
    if (listener_)
        calling_.put_tail(std::make_unique<dummyvoip_call_state>(*this))
            .call_from_line(transferred, target);
}

void dummyvoip_signaling::offer(dummyvoip_call_state& call, event setup) {
    offered_.put_tail(calling_.remove(call));
    listener_->send_bound(std::move(setup));
}

void dummyvoip_signaling::withdraw(dummyvoip_call_state& call) {
    calling_.remove(call);
}

void dummyvoip_signaling::accept(call* by) {
    std::unique_ptr<dummyvoip_call_state> offered = offered_.get_head();
    dummyvoip_call_user* user = find(by);
    if (offered && user)
        user->adopt(std::move(offered));
}

} // namespace tarv_os
