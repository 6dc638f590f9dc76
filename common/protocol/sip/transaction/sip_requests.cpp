// The builders of all requests except INVITE and ACK.
#include "common/os/kernel.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/transaction/sip_building.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

// ---- All requests

// Over TLS, these requests offer their connection for requests in the other direction (RFC 5923).
constexpr sip_set<sip_method> methods_with_alias = {sip_method::invite, sip_method::options,
                                                    sip_method::register_, sip_method::service,
                                                    sip_method::subscribe};
constexpr sip_set<sip_method> long_requests = {
    sip_method::invite, sip_method::bye, sip_method::prack, sip_method::refer, sip_method::update};

std::string sip_client_transaction::new_via(sip_method method) const {
    const sip_protocol protocol = transport()->protocol();
    const std::string host = user().get_local_addr_text();
    const std::string branch = lib_string("z9hG4bK-%08x", kernel::request_number());
    return SIP_Via({.transport = sip_transport_name(protocol),
                    .host = host,
                    .port = user().get_local_port(),
                    .branch = branch,
                    .alias = protocol == sip_protocol::tls && methods_with_alias.has(method)})
        .encode();
}

SIPMessage* sip_client_transaction::begin_request(sip_method method, const sip_dialog& dialog,
                                                  unsigned max_forwards, str::view via) {
    if (trace)
        trace("%s::xmit_%s_request() ...", class_name(), str::to_lower(sip_method_name(method)));
    if (state_ != state_id::idle)
        return nullptr;
    size_t length = long_requests.has(method) ? sip_long_message : sip_short_message;
    for (const std::string& route : dialog.route_set) // proxies choose the length of a route
        length += route.size() + 1;
    request_ = new_message(length);
    SIPMessage& request = *request_;
    request.set_request_line(method, dialog.request_uri);
    request.add_header(sip_header::via, via.empty() ? new_via(method) : std::string(via));
    request.add_header(sip_header::from, dialog.from);
    request.add_header(sip_header::to, dialog.to);
    request.add_header(sip_header::call_id, dialog.call_id);
    request.add_parameter(SIP_CSeq(cseq(), method));
    request.add_parameter(SIP_Max_Forwards(max_forwards ? max_forwards : sip_default_max_forwards));
    identify(method, cseq(), dialog.call_id);
    return &request;
}

// ---- Requests of a call

bool sip_tac::xmit_bye_request(const sip_dialog& dialog, const sip_bye_request& bye) {
    SIPMessage* request = begin_request(sip_method::bye, dialog);
    if (!request)
        return false;
    sip_add_routes(*request, dialog.route_set);
    sip_add_q850_reason(*request, bye.cause);
    sip_add_user_user(*request, bye.user_user);
    return send_request();
}

bool sip_tac::xmit_cancel_request(const sip_dialog& dialog, const sip_tac_invite& invite,
                                  const sip_cancel_request& cancel) {
    if (state_ != state_id::idle)
        return false;
    identify(sip_method::none, invite.cseq(), {});
    sip_dialog cancelled = dialog;
    cancelled.to = sip_without_tag(dialog.to).substr(0, sip_header_limit);
    std::string_view via;
    if (const SIPMessage* sent = invite.request()) {
        cancelled.request_uri = sent->request_uri();
        via = sent->header(sip_header::via);
    }
    SIPMessage* request = begin_request(sip_method::cancel, cancelled, 0, via);
    if (cancel.code) {
        const std::string accepted_by =
            cancel.accepted_by.empty() ? ""
                                       : lib_string("ms-acceptedby=\"%s\"", cancel.accepted_by);
        request->add_parameter(SIP_Reason(sip_reason_protocol::sip, cancel.code, accepted_by));
    }
    return send_request();
}

bool sip_tac::xmit_info_request(const sip_dialog& dialog, const sip_info_request& info) {
    SIPMessage* request = begin_request(sip_method::info, dialog);
    if (!request)
        return false;
    sip_add_contact(*request, dialog.contact);
    sip_add_routes(*request, dialog.route_set);
    sip_add_user_user(*request, info.user_user);
    request->set_body(info.body);
    return send_request();
}

bool sip_tac::xmit_prack_request(const sip_dialog& dialog, const sip_prack_request& prack) {
    SIPMessage* request = begin_request(sip_method::prack, dialog);
    if (!request)
        return false;
    request->add_parameter(SIP_RAck(prack.rseq, prack.invite_cseq, sip_method::invite));
    sip_add_routes(*request, dialog.route_set);
    request->set_body_text(prack.sdp);
    return send_request();
}

bool sip_tac::xmit_refer_request(const sip_dialog& dialog, const sip_refer_request& refer) {
    SIPMessage* request = begin_request(sip_method::refer, dialog);
    if (!request)
        return false;
    sip_add_contact(*request, dialog.contact);
    if (!refer.refer_to.empty())
        request->add_parameter(SIP_Refer_To(refer.refer_to, refer.replaces));
    if (!refer.referred_by.empty())
        request->add_parameter(SIP_Referred_By(refer.referred_by));
    sip_add_text(*request, sip_header::content_id, refer.content_id);
    sip_add_routes(*request, dialog.route_set);
    sip_add_option_tags(*request, sip_header::require, refer.require);
    request->set_body(refer.body);
    return send_request();
}

bool sip_tac::xmit_update_request(const sip_dialog& dialog, const sip_update_request& update) {
    SIPMessage* request = begin_request(sip_method::update, dialog);
    if (!request)
        return false;
    sip_add_contact(*request, dialog.contact);
    sip_add_session_expires(*request, update.session_expires, sip_refresher::uac);
    sip_add_option_tags(*request, sip_header::supported, update.supported);
    sip_add_privacy(*request, update.anonymous);
    sip_add_text(*request, sip_header::x_siemens_call_type, update.call_type);
    sip_add_routes(*request, dialog.route_set);
    request->set_body_text(update.sdp);
    return send_request();
}

// ---- Events

static sip_content_type_set bodies_of_package(const sip_subscribe_request& subscribe) {
    using enum sip_content_type;
    if (subscribe.require.has(sip_option_tag::categorylist))
        return {rlmi, msrtc_event_categories, multipart_related};

    constexpr std::pair<sip_event_package, sip_content_type> bodies[] = {
        {sip_event_package::presence, pidf},
        {sip_event_package::reg, reginfo},
        {sip_event_package::dialog, dialog_info},
        {sip_event_package::message_summary, simple_message_summary},
        {sip_event_package::vnd_microsoft_provisioning_v2, vnd_microsoft_roaming_provisioning_v2},
    };
    for (const auto& [package, body] : bodies)
        if (package == subscribe.event)
            return {body};
    return {};
}

bool sip_tac::xmit_subscribe_request(const sip_dialog& dialog,
                                     const sip_subscribe_request& subscribe) {
    SIPMessage* request = begin_request(sip_method::subscribe, dialog);
    if (!request)
        return false;
    sip_content_type_set accept = bodies_of_package(subscribe);
    sip_option_tag_set supported = subscribe.supported;
    if (subscribe.eventlist) {
        accept |= {sip_content_type::rlmi, sip_content_type::multipart_related};
        supported.add(sip_option_tag::eventlist);
    }
    request->add_parameter(SIP_Event(subscribe.event));
    request->add_parameter(SIP_Expires(subscribe.expires));
    sip_add_contact(*request, dialog.contact);
    add_product(*request, sip_header::user_agent);
    if (!accept.empty())
        request->add_parameter(SIP_Accept(accept));
    sip_add_option_tags(*request, sip_header::require, subscribe.require);
    sip_add_option_tags(*request, sip_header::supported, supported);
    sip_add_routes(*request, dialog.route_set);
    request->set_body(subscribe.body);
    return send_request();
}

bool sip_tac::xmit_notify_request(const sip_dialog& dialog, const sip_notify_request& notify) {
    SIPMessage* request = begin_request(sip_method::notify, dialog);
    if (!request)
        return false;
    request->add_parameter(SIP_Event(notify.event));
    sip_add_contact(*request, dialog.contact);
    sip_add_text(*request, sip_header::subscription_state, notify.subscription_state);
    sip_add_routes(*request, dialog.route_set);
    request->set_body(notify.body);
    if (notify.event == sip_event_package::presence &&
        notify.body.content_type == sip_content_type::multipart_related)
        request->add_parameter(SIP_Require(sip_option_tag::eventlist));
    return send_request();
}

bool sip_tac::xmit_publish_request(const sip_dialog& dialog, const sip_publish_request& publish) {
    SIPMessage* request = begin_request(sip_method::publish, dialog);
    if (!request)
        return false;
    request->add_parameter(SIP_Event(publish.event));
    sip_add_contact(*request, dialog.contact);
    if (publish.expires)
        request->add_parameter(SIP_Expires(*publish.expires));
    request->set_body(publish.body);
    return send_request();
}

// ---- Other requests

bool sip_tac::xmit_message_request(const sip_dialog& dialog, const sip_message_request& message) {
    SIPMessage* request = begin_request(sip_method::message, dialog);
    if (!request)
        return false;
    sip_add_contact(*request, dialog.contact);
    sip_add_priority(*request, message.priority);
    sip_add_privacy(*request, message.anonymous);
    sip_add_routes(*request, dialog.route_set);
    request->set_body(message.body);
    return send_request();
}

bool sip_tac::xmit_plain_request(sip_method method, const sip_dialog& dialog,
                                 const SIP_Body& body) {
    SIPMessage* request = begin_request(method, dialog);
    if (!request)
        return false;
    sip_add_contact(*request, dialog.contact);
    add_product(*request, sip_header::user_agent);
    request->set_body(body);
    return send_request();
}

bool sip_tac::xmit_options_request(const sip_dialog& dialog, const SIP_Body& body) {
    return xmit_plain_request(sip_method::options, dialog, body);
}

bool sip_tac::xmit_service_request(const sip_dialog& dialog, const SIP_Body& body) {
    return xmit_plain_request(sip_method::service, dialog, body);
}

bool sip_tac::xmit_register_request(const sip_dialog& dialog, const sip_register_request& binding) {
    SIPMessage* request = begin_request(sip_method::register_, dialog);
    if (!request)
        return false;
    ++live_registers_;
    request->add_parameter(SIP_Contact(
        dialog.contact,
        {.expires = binding.expires, .instance = binding.instance_id, .model = binding.model}));
    request->add_parameter(SIP_Expires(binding.expires));
    add_product(*request, sip_header::user_agent);
    request->add_header(sip_header::allow_events, sip_registration_events);
    sip_add_option_tags(*request, sip_header::supported, binding.supported);
    if (binding.supported.has(sip_option_tag::msrtc_event_categories)) {
        request->add_parameter(SIP_Event(sip_event_package::registration));
        request->add_header(sip_header::ms_keep_alive, "UAC;hop-hop=yes");
    }
    if (!binding.accept.empty())
        request->add_parameter(SIP_Accept(binding.accept));
    return send_request();
}

} // namespace tarv_os
