#include "common/protocol/sip/call/sip_soft_key.h"

#include "common/protocol/sip/body/sip_remotecc.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

bool sip_is_soft_key(const fty_event_cisco_remotecc_request& request) {
    return request.kind == remotecc_facility::soft_key && request.text1;
}

// Returns the first call other than `given`, in the order of the endpoints. Incoming calls come
// before outgoing ones.
static const sip_call* other_call_of(const sip_signaling& sig_app, const sip_call* given) {
    const auto place = [](const sip_call& call) {
        return std::pair(call.client()->rank, call.outgoing);
    };
    const sip_call* first = nullptr;
    for (const sip_call& call : sig_app.calls.all())
        if (&call != given && call.client() && !call.is_control() &&
            (!first || place(call) < place(*first)))
            first = &call;
    return first;
}

static remotecc_dialog dialog_reference(const sip_call* call) {
    constexpr size_t tag_limit = 63;
    if (!call)
        return {};
    return {call->dialog.call_id(), sip_get_tag(call->dialog.local_uri(), tag_limit),
            sip_get_tag(call->dialog.remote_uri(), tag_limit)};
}

static SIP_Body softkey_body(const fty_event_cisco_remotecc_request& key, const sip_call* call,
                             const sip_call* second) {
    cisco_remotecc_request request;
    request.dialog = dialog_reference(call);
    request.consult_dialog = dialog_reference(second);
    return SIP_Body::of(sip_content_type::cisco_remotecc_request,
                        request.encode_softkeyevent({.event = key.text1,
                                                     .line_number = key.number1,
                                                     .state = "false",
                                                     .invocation_type = "explicit",
                                                     .user_data = key.text2,
                                                     .softkey_id = key.number2}));
}

void sip_send_soft_key(sip_signaling& sig_app, const sip_call* call,
                       const fty_event_cisco_remotecc_request& key) {
    const bool joins = key.text1 == "Conference";
    const bool single = key.text1 == "RmLastConf" || key.text1 == "Park" || key.text1 == "HLog";
    const sip_call* second =
        joins && sig_app.registrations.up() ? other_call_of(sig_app, call) : nullptr;
    if ((!single && !second) || !sig_app.port())
        return;
    sig_app.note("sip_signaling::cisco_remotecc_softkeyevent(%s.%u) %x and %x", sig_app.name(),
                 sig_app.level(), call ? call->call_number : 0, second ? second->call_number : 0);

    // The NOTIFY with the result leads to the call by this Call-ID.
    const text call_id = lib_string("%8.8x", call ? call->call_number : kernel::get_random());
    const ip_addr local = sig_app.addresses.local();
    const sip_socket_addr& server = sig_app.addresses.server();
    sip_refer_request refer{.refer_to = lib_string("cid:1234567890@%a", local),
                            .content_id = lib_string("<1234567890@%a>", local),
                            .body = softkey_body(key, call, second)};
    if (single)
        refer.require.add(sip_option_tag::norefersub);
    const sip_dialog dialog{.request_uri = lib_string("sip:%#a", server.addr),
                            .from = lib_string("<sip:%#a>;tag=12345", local),
                            .to = lib_string("<sip:%#a>", server.addr),
                            .contact = sig_app.addresses.contact(),
                            .call_id = call_id};
    sig_app.requests.create({.addr = server.addr, .port = server.port})
        .xmit_refer_request(dialog, refer);
}

// The Call-ID of a remote control request is the number of its call.
void sip_interface_requests::on_refer_response(sip_tac& refer, const SIPMessage& response) {
    const sip_call* about = sig_app_.provider.find_call(str::to_unsigned(refer.call_id(), 16));
    const bool known = about && !about->is_control() && about->client() &&
                       &about->client()->port() == sig_app_.port();
    // A challenge that can't be answered must be reported even if the call has ended.
    const bool hopeless = refer.is_signed() || sig_app_.config.account.password.empty();
    if (known || hopeless)
        answer_challenge(refer, response, lib_string("sip:%a", sig_app_.addresses.server().addr));
}

} // namespace tarv_os
