#include "common/protocol/sip/call/sip_call_user.h"

#include "common/os/log_events.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

constexpr uint32_t error_coder_selection = 0x70004, error_media_config = 0x70005;

sip_call_user::sip_call_user(sip_signaling& sig_app, uint32_t call_flags, const char* name,
                             bool traced)
    : call(name, mem_stamp_of_block(this), traced, sig_app.owner()), note(sig_app.provider.note),
      sig_app(sig_app), sends_rtp_dtmf(!(call_flags & call_option::no_rtp_dtmf)) {
    call_id = kernel::create_guid();
    conf_id = kernel::create_guid();
    note("sip_call_user::sip_call_user(%s.%u) ...", this->name(), level());
}

sip_call_user::~sip_call_user() {
    stop_listening();
    if (call_)
        std::exchange(call_, nullptr)->lose_call_user(std::move(postponed_release_));
    channel_ = nullptr;
    channels_.clear();
    note("sip_call_user::~sip_call_user(%s.%u) Done.", name(), level());
}

void sip_call_user::serial_event(serial*, event& e) {
    if (dispatch<&sip_call_user::on_listen, &sip_call_user::on_listen_cancel,
                 &sip_call_user::on_accept, &sip_call_user::on_close>(*this, e))
        return;
    if (!call_ && e.is<sig_event_setup>()) {
        note("sip_call_user::serial_event(%s.%u) Creating sip_call ...", name(), level());
        sip_call::create_outgoing(*this);
    }
    if (call_)
        call_->process_app_event(std::move(e));
    else if (e.is<sig_event_disc, sig_event_rel>())
        release_without_call();
}

void sip_call_user::describe(const void* object, packet& into) {
    const auto& user = *static_cast<const sip_call_user*>(object);
    into.put_tail(lib_string("%s.%u sip_call=%x", user.name(), user.level(),
                             user.call_ ? user.call_->call_number : 0));
}

// ---- Errors

void sip_call_user::report_error(uint32_t code, const char* message) {
    send_bound(log_event_error{
        .code = code, .message = message, .source = sig_app.provider.instance_name(), .number = 1});
}

void sip_call_user::coder_selection_failed() {
    report_error(error_coder_selection, "Coder selection failed");
    if (call_)
        call_->process_app_event(
            sig_event_disc{.cause = cause_ie::of(cause_incompatible_destination)});
}

void sip_call_user::media_config_failed() {
    report_error(error_media_config, "Media config failed");
    if (call_ && !channel_->media.peer_may_have_closed())
        call_->process_app_event(sig_event_rel{.cause = cause_ie::of(cause_no_circuit)});
}

// ---- As a listener

void sip_call_user::on_listen(sig_event_listen&) {
    sig_app.calls.listen(*this);
}

void sip_call_user::on_listen_cancel(sig_event_listen_cancel&) {
    stop_listening();
    send_bound(sig_event_listen_cancel_complete{});
}

void sip_call_user::stop_listening() {
    sip_listening::remove();
    for (const offer& unanswered : std::exchange(offers_, {}))
        if (unanswered.call)
            unanswered.call->take_answer(*this, nullptr, {});
}

void sip_call_user::add_offer(sip_call& offered, event setup) {
    offers_.push_back({&offered, std::move(setup)});
    if (offers_.size() == 1)
        send_first_offer();
}

void sip_call_user::send_first_offer() {
    if (!offers_.empty() && offers_.front().setup)
        send_bound(std::move(offers_.front().setup));
}

void sip_call_user::on_accept(sig_event_accept& accept) {
    sip_call_user* taker = alive_as<sip_call_user>(accept.taker);
    if (taker && taker->call_)
        taker = nullptr;
    sip_call* offered = nullptr;
    if (!offers_.empty()) {
        offered = offers_.front().call;
        offers_.pop_front();
    }
    const bool in_time = offered && offered->take_answer(*this, taker, accept);
    if (taker && !in_time) {
        taker->send_bound(sig_event_accept_complete{.cancelled = true});
        taker->release_without_call();
    }
    send_first_offer();
}

// ---- The channel, which must close before SIG_REL passes

serial* sip_call_user::create_channel(int, serial& user, context_t context, const char* name,
                                      uint32_t) {
    note("sip_call_user::create_channel(%s.%u) ...", this->name(), level());
    channel_ = channels_.emplace_back(std::make_unique<sip_channel>(*this, name, trace)).get();
    channel_->bind(user, context);
    return channel_;
}

bool sip_call_user::postpone_release(event& release) {
    if (postponed_release_)
        return true;
    if (!channel_ || channel_->state() == sip_channel::state_id::closed)
        return false;
    postponed_release_ = std::move(release);
    channel_->request_close();
    return true;
}

void sip_call_user::release_without_call() {
    if (event release = sig_event_rel{}; !postpone_release(release))
        send_bound(std::move(release));
}

void sip_call_user::on_close(serial_event_close& close) {
    if (channel_ == close.closing)
        channel_ = nullptr;
    std::erase_if(channels_, [&](const auto& channel) { return channel.get() == close.closing; });
    if (channel_ || !postponed_release_)
        return;

    note("sip_call_user::serial_event(SERIAL_CLOSE) Giving postponed SIG_REL to sig_app ...");
    event release = std::move(postponed_release_);
    if (call_)
        call_->process_net_event(std::move(release));
    else
        send_bound(std::move(release));
}

} // namespace tarv_os
