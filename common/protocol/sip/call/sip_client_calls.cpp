// Binds calls to an endpoint, and unbinds them.
#include "common/protocol/sip/endpoint/sip_client_calls.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/subscription/sip_subscription.h"

namespace tarv_os {

sip_client_calls::sip_client_calls(sip_client& client) : client_(client) {}

sip_client_calls::~sip_client_calls() = default;

static const char* list_name_of(const sip_call& call) {
    return call.is_control() ? "control" : (call.outgoing ? "outgoing" : "incoming");
}

sip_client_calls::calls& sip_client_calls::list_of(const sip_call& call) {
    if (call.is_control())
        return control_;
    return call.outgoing ? outgoing_ : incoming_;
}

void sip_client_calls::enlist(sip_call& call, const char* operation) {
    client_.note_function(operation);
    if (client_.ended())
        assertion_failed("SIP-Client already deleted");
    call.client_ = &client_;
    call.file_by_id();
    list_of(call).put_tail(call);
    client_.note_function(operation, "Have %u %s calls now.", list_of(call).count(),
                          list_name_of(call));
}

void sip_client_calls::delist(sip_call& call) {
    call.client_ = nullptr;
    call.file_by_id();
    list_of(call).remove(call);
}

void sip_client_calls::bind(sip_call& call) {
    enlist(call, "bind_call");
    if (sip_channel* channel = call.channel())
        channel->media.use_addr(client_.local().addr);
    // The offer may name this device by ::1, where no phone can send anything.
    call.media.move_local_media(sip_loopback_addr, client_.local().addr);
    call.sig_app.registrations.calls_changed();
}

void sip_client_calls::bind_control(sip_call& call) {
    call.is_control_ = true;
    enlist(call, "bind_control_call");
}

void sip_client_calls::adopt(sip_call& call) {
    sip_client* before = call.client_;
    if (before == &client_)
        return;
    if (before)
        before->calls.delist(call);
    if (call.is_control())
        bind_control(call);
    else
        bind(call);
    if (before)
        before->unregister_if_unused();
}

void sip_client_calls::unbind(sip_call& call, const sip_release& why) {
    client_.note_function("unbind_call", "[0x%X] ...", call.call_number);
    if (call.client_ != &client_)
        return client_.note_function("unbind_call", "invalid call handle (caller=%x)",
                                     call.call_number);
    call.session_timer.stop();
    call.transfer.end_refer();
    call.transfer.refuse_replacement();
    if (call.subscription_)
        call.subscription_->unlink();
    delist(call);
    client_.note_function("unbind_call", "%u %s calls left.", list_of(call).count(),
                          list_name_of(call));
    if (sip_tac* bye = call.requests.take(sip_purpose::bye))
        bye->cancel();

    if (call.distribution_.is_open())
        client_.note_function("unbind_call", "[0x%X] SIG_ACCEPT outstanding!", call.call_number);
    sig_event_rel release{.cause = why.cause, .user_user = why.user_user, .display = why.display};
    if (why.can_be_completed)
        release.facilities.add(event_to_packet(event(fty_event_cc_available{})));
    call.process_net_event(std::move(release));
    call.try_delete();

    client_.provider.refresh_nonce();
    call.disconnect_cause_ = why.cause.value();
    call.sig_app.registrations.calls_changed();
    if (!client_.ended())
        client_.unregister_if_unused();
}

void sip_client_calls::unbind_all() {
    for (calls* bound : {&incoming_, &outgoing_, &control_})
        while (sip_call* call = bound->first()) {
            // Without a cause, a text message that the phone hasn't confirmed would seem delivered.
            const bool is_text =
                call->outgoing && call->service.is<fty_event_tarvelonics_message>();
            unbind(*call, {.cause = is_text ? cause_ie::of(cause_subscriber_absent) : cause_ie()});
        }
}

void sip_client_calls::end_all() {
    for (calls* bound : {&incoming_, &outgoing_})
        while (sip_call* call = bound->first()) {
            const bool rings = call->outgoing && !call->was_connected();
            sip_send_release(*call);
            for (const sip_purpose purpose : {sip_purpose::bye, sip_purpose::cancel})
                if (sip_tac* request = call->requests.take(purpose))
                    request->must_arrive(); // even though the endpoint ends now
            if (call == bound->first())
                unbind(*call,
                       {.cause = rings ? cause_ie::of(cause_subscriber_absent) : cause_ie()});
        }
}

void sip_client_calls::verify_sessions() {
    for (calls* bound : {&incoming_, &outgoing_})
        for (sip_call& call : *bound)
            call.verify_session();
}

void sip_client_calls::update() {
    for (calls* bound : {&incoming_, &outgoing_, &control_}) {
        for (sip_call& call : *bound) {
            call.trace = client_.trace;
            call.note = client_.note;
        }
    }
}

sip_call* sip_client_calls::find(const SIPMessage& message) const {
    return empty() ? nullptr : client_.port().find_call({.call_id = message.call_id()}, &client_);
}

bool sip_client_calls::comes_from(const sip_call& call, const ip_addr& source) {
    return call.route.comes_from(source);
}

bool sip_client_calls::names_dialog(const sip_call& call, const SIPMessage& request) {
    const auto has_tag_of = [&](const text& party, sip_header row) {
        const std::string_view tag = sip_get_tag(party);
        return !tag.empty() && sip_get_tag(request.header(row)) == tag;
    };
    return has_tag_of(call.dialog.remote_uri(), sip_header::from) &&
           has_tag_of(call.dialog.local_uri(), sip_header::to);
}

std::optional<sig_party>
sip_client_calls::find_pickup_party(const call_identifier& pickup_id) const {
    for (const sip_call& call : control_)
        if (call.service.is<fty_event_cp_group_indication_on, fty_event_dialog_info_subscribe>())
            if (const sip_gpi_ctx* found = call.service.find_indicated(pickup_id))
                return found->remote;
    return {};
}

} // namespace tarv_os
