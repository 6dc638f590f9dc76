// How calls come to an endpoint and leave it.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/subscription/sip_subscription.h"

namespace tarv_os {

static const char* list_name_of(const sip_call& call) {
    return call.is_control() ? "control" : (call.outgoing ? "outgoing" : "incoming");
}

static list<sip_call, sip_bound_to_endpoint>& list_of(sip_client& client, const sip_call& call) {
    if (call.is_control())
        return client.control_calls;
    return call.outgoing ? client.outgoing_calls : client.incoming_calls;
}

void sip_client::enlist_call(sip_call& call, const char* operation) {
    note("sip_client::%s(%s.%u) ...", operation, name(), level());
    if (ended_)
        assertion_failed("SIP-Client already deleted");
    call.client_ = this;
    call.file_by_id();
    list_of(*this, call).put_tail(call);
    if (!call.is_control())
        call.sig_app.calls().count_bound();
    note("sip_client::%s(%s.%u) Have %u %s calls now.", operation, name(), level(),
         list_of(*this, call).count(), list_name_of(call));
}

void sip_client::delist_call(sip_call& call) {
    call.client_ = nullptr;
    call.file_by_id();
    list_of(*this, call).remove(call);
    if (!call.is_control())
        call.sig_app.calls().count_unbound();
}

void sip_client::bind_call(sip_call& call) {
    enlist_call(call, "bind_call");
    if (sip_channel* channel = call.channel())
        channel->update_local_media_addr(local_.addr);
    call.sig_app.registrations().calls_changed();
}

void sip_client::bind_control_call(sip_call& call) {
    call.is_control_ = true;
    enlist_call(call, "bind_control_call");
}

void sip_client::take_over(sip_call& call) {
    sip_client* before = call.client_;
    if (before == this)
        return;
    if (before)
        before->delist_call(call);
    if (call.is_control())
        bind_control_call(call);
    else
        bind_call(call);
    if (before)
        before->unregister_if_unused();
}

void sip_client::unbind_call(sip_call& call, const sip_release& why) {
    note("sip_client::unbind_call(%s.%u) [0x%X] ...", name(), level(), call.call_number);
    if (call.client_ != this)
        return note("sip_client::unbind_call(%s.%u) invalid call handle (caller=%x)", name(),
                    level(), call.call_number);
    call.session_timer.stop();
    call.transfer.refuse_replacement();
    if (call.subscription)
        call.subscription->unlink();
    delist_call(call);
    note("sip_client::unbind_call(%s.%u) %u %s calls left.", name(), level(),
         list_of(*this, call).count(), list_name_of(call));
    if (sip_tac* bye = call.requests.take(sip_purpose::bye))
        bye->cancel();

    if (call.awaits_accept())
        note("sip_client::unbind_call(%s.%u) [0x%X] SIG_ACCEPT outstanding!", name(), level(),
             call.call_number);
    sig_event_rel release{.cause = why.cause, .user_user = why.user_user, .display = why.display};
    if (why.can_be_completed)
        release.facilities.add(event_to_packet(event(fty_event_cc_available{})));
    call.process_net_event(std::move(release));
    call.try_delete();

    provider.refresh_nonce();
    call.disconnect_cause = why.cause.value();
    call.sig_app.registrations().calls_changed();
    if (!ended_)
        unregister_if_unused();
}

bool sip_client::has_calls() const {
    return !outgoing_calls.empty() || !incoming_calls.empty() || !control_calls.empty();
}

sip_call* sip_client::find_call(const SIPMessage& message) const {
    return has_calls() ? port().find_call({.call_id = message.call_id()}, this) : nullptr;
}

} // namespace tarv_os
