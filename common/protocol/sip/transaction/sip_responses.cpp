// The builders of all responses that a transaction sends.
#include "common/os/debug.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/transaction/sip_building.h"
#include "common/protocol/sip/transaction/sip_tas.h"

namespace tarv_os {

constexpr const char* supported_in_responses =
    "replaces,privacy,answermode,from-change,100rel,timer,histinfo";

// ---- All responses

// Returns the end of the parameter "rport" if it has no value, otherwise `npos`.
static size_t end_of_open_rport(std::string_view hop) {
    for (const std::string_view parameter : sip_tokens(hop, ";"))
        if (str::equal_nocase(parameter, "rport"))
            return parameter.data() + parameter.size() - hop.data();
    return hop.npos;
}

// Adds the source address to the first entry of the Via line (RFC 3261, section 18.2.1, and RFC
// 3581). If "rport" isn't the last parameter, scripts expect it back without a value. Only a phone
// whose port was changed by a NAT gets the value there, because it must learn its new port.
static std::string via_with_received(std::string_view via, const sip_socket_addr& source,
                                     bool port_changed) {
    const std::string_view hop = sip_first_token(via, ",");
    const size_t start = via.find(hop), end = start + hop.size();
    std::string marked(via.substr(0, end));
    const size_t rport = end_of_open_rport(hop);
    if (rport == hop.size() || (rport != hop.npos && port_changed))
        marked.insert(start + rport, lib_string("=%u", source.port));
    marked += lib_string(";received=%a", source.addr);
    return marked.append(via.substr(end));
}

// True if a NAT has changed the source port. That is 0 if a script leaves it out.
static bool differs_from_via(uint16_t source_port, const SIPMessage& request) {
    return source_port && source_port != SIP_Via(request).port_or(sip_default_port());
}

static void sip_copy_via_received(SIPMessage& response, const SIPMessage& request,
                                  const sip_socket_addr& source, bool port_changed) {
    const sip_header_values vias = request.headers(sip_header::via);
    for (size_t n = 0; n < vias.size(); ++n)
        response.add_header(sip_header::via, n ? std::string(vias[n])
                                               : via_with_received(vias[n], source, port_changed));
}

std::unique_ptr<SIPMessage> sip_server_transaction::new_response(unsigned code, size_t length,
                                                                 copying what,
                                                                 str::view phrase) const {
    auto response = new_message(length);
    response->set_status_line(code, phrase);
    if (what == copying::marked_via || what == copying::marked_via_and_routes)
        sip_copy_via_received(*response, *request_, {source_addr(), source_port()},
                              !reliable() && differs_from_via(source_port(), *request_));
    else
        response->copy_header(*request_, sip_header::via);
    sip_copy_headers(*response, *request_,
                     {sip_header::from, sip_header::to, sip_header::call_id, sip_header::cseq});
    if (what == copying::via_and_routes || what == copying::marked_via_and_routes)
        response->copy_header(*request_, sip_header::record_route);
    return response;
}

static void add_challenge(SIPMessage& response, const sip_own_challenge& challenge) {
    SIP_Digest_Authenticate header(
        sip_challenger_of(response.response_code()),
        {.realm = challenge.realm, .nonce = challenge.nonce, .qop = "auth"});
    header.stale = challenge.stale;
    response.add_parameter(header);
}

static void add_capabilities(SIPMessage& response) {
    response.add_header(sip_header::allow, sip_allowed_methods);
    response.add_header(sip_header::supported, supported_in_responses);
}

// Adds headers that tell the peer how to send an acceptable request.
static void add_conditions(SIPMessage& response, const sip_own_challenge& challenge) {
    const unsigned code = response.response_code();
    if (sip_is_challenge(code))
        add_challenge(response, challenge);
    if (code == 420)
        response.add_header(sip_header::supported, supported_in_responses);
}

// ---- Every method but INVITE

std::unique_ptr<SIPMessage> sip_tas::begin_response(const char* builder, unsigned code,
                                                    size_t length, copying what,
                                                    size_t extra) const {
    trace("sip_tas::%s() ...", builder);
    if (state_ == state_id::idle || is_final())
        return nullptr;
    return new_response(code, sip_response_length(*request_, length, extra), what);
}

bool sip_tas::xmit_response(unsigned code, const sip_response& response) {
    auto message =
        begin_response("xmit_response", code, sip_long_message, copying::marked_via_and_routes);
    if (!message)
        return false;
    if (code == 200)
        add_product(*message, sip_header::server);
    if (code == 200 && method() == sip_method::options) {
        add_capabilities(*message);
        message->add_header(sip_header::accept, "application/sdp,application/dtmf-relay");
    }
    sip_add_contact(*message, response.contact);
    if (response.expires)
        message->add_parameter(SIP_Expires(*response.expires));
    sip_add_text(*message, sip_header::sip_etag, response.etag);
    message->set_body(response.body);
    return send_response(std::move(message));
}

bool sip_tas::xmit_reject(unsigned code, const sip_reject& reject) {
    auto message = begin_response("xmit_reject", code, sip_short_message, copying::via_and_routes);
    if (!message)
        return false;
    add_conditions(*message, reject.challenge);
    if (code == 405)
        message->add_header(sip_header::allow, sip_allowed_methods);
    if (code == 415 && method() == sip_method::message)
        message->add_header(sip_header::accept, "text/plain,text/html");
    sip_add_q850_reason(*message, reject.cause);
    return send_response(std::move(message));
}

bool sip_tas::xmit_update_response(unsigned code, const sip_update_response& response) {
    auto message = begin_response("xmit_update_response", code, sip_long_message, copying::via);
    if (!message)
        return false;
    add_product(*message, sip_header::server);
    sip_add_contact(*message, response.contact);
    sip_add_session_expires(*message, response.session_expires, sip_refresher::uac);
    if (response.session_expires)
        message->add_parameter(SIP_Require(sip_option_tag::timer));
    sip_add_text(*message, sip_header::x_siemens_call_type, response.call_type);
    message->set_body_text(response.sdp);
    return send_response(std::move(message));
}

static void add_bindings(SIPMessage& message, const sip_register_response& response) {
    message.add_header(sip_header::contact, response.contact);
    add_capabilities(message);
    message.add_header(sip_header::allow_events, sip_registration_events);
    message.add_parameter(SIP_Expires(response.expires));
    if (response.expires)
        for (const SIP_Private_Alias& alias : SIP_Private_Alias::from_alias_list(response.aliases))
            message.add_parameter(alias);
}

bool sip_tas::xmit_register_response(unsigned code, const sip_register_response& response) {
    constexpr uint32_t min_expires = 30;
    if (code == 301 || code == 302)
        assertion_failed("Use xmit_register_redirect() instead!");
    // In its header, an alias takes at most twice as many bytes as in the alias list.
    const size_t lists = response.contact.size() + 2 * response.aliases.length();
    auto message = begin_response("xmit_register_response", code, sip_short_message,
                                  copying::marked_via, lists);
    if (!message)
        return false;
    message->add_parameter(SIP_Date(kernel::get_local_date()));
    sip_add_text(*message, sip_header::warning, response.warning);
    if (code == 200 && !response.contact.empty()) {
        add_product(*message, sip_header::server);
        add_bindings(*message, response);
    }
    add_conditions(*message, response.challenge);
    if (code == 423)
        message->add_parameter(SIP_Min_Expires(min_expires));
    if (code == 494)
        message->add_parameter(SIP_Security_Server(sip_security_preferences{.digest = 1000}));

    if (!multicast() || (code >= 200 && code < 400))
        xmit(*message);
    else
        message.reset(); // a retransmission must not get the response either
    answered(code, std::move(message));
    return true;
}

bool sip_tas::xmit_register_redirect(str::view contact, sip_moved moved) {
    const unsigned code = moved == sip_moved::permanently ? 301 : 302;
    auto message = begin_response("xmit_register_redirect", code, sip_short_message, copying::via);
    if (!message)
        return false;
    add_product(*message, sip_header::server);
    sip_add_contact(*message, contact);
    return send_response(std::move(message));
}

// ---- INVITE

std::unique_ptr<SIPMessage> sip_tas_invite::begin_response(const char* builder, unsigned code,
                                                           copying what, str::view phrase) const {
    const size_t length = request_ ? sip_response_length(*request_, sip_long_message) : 0;
    trace("sip_tas_invite::%s() response_size=%u ...", builder, length);
    if (state_ != state_id::proceeding)
        return nullptr;
    return new_response(code, length, what, phrase);
}

bool sip_tas_invite::xmit_provisional(unsigned code, const sip_provisional_response& response) {
    if (code >= 200)
        assertion_failed("Illegal response code!");
    auto message = begin_response("xmit_provisional", code, copying::via_and_routes);
    if (!message)
        return false;
    sip_add_contact(*message, response.contact);
    add_product(*message, sip_header::server);
    add_capabilities(*message);
    message->add_header(sip_header::allow_events, "talk,conference");
    message->add_parameter(SIP_Sig_Options(response.sig_option));
    sip_add_text(*message, sip_header::p_preferred_identity, response.identity);
    sip_add_text(*message, sip_header::alert_info, response.alert_info);
    if (response.rseq) {
        message->add_parameter(SIP_RSeq(response.rseq));
        message->add_parameter(SIP_Require(sip_option_tag::rel100));
    }
    message->set_body_text(response.sdp);
    return send_response(std::move(message));
}

bool sip_tas_invite::xmit_response(unsigned code, str::view contact,
                                   const sip_call_options& options) {
    auto message = begin_response("xmit_response", code, copying::marked_via_and_routes);
    if (!message)
        return false;
    sip_add_contact(*message, contact);
    add_product(*message, sip_header::server);
    message->add_header(sip_header::allow, sip_allowed_methods);
    sip_option_tag_set require = options.require;
    if (options.session_expires)
        require.add(sip_option_tag::timer);
    if (options.rseq) {
        require.add(sip_option_tag::rel100);
        message->add_parameter(SIP_RSeq(options.rseq));
    }
    sip_add_call_options(*message, options, require);
    sip_add_text(*message, sip_header::content_id, options.content_id);
    message->set_body_text(options.sdp);
    return send_response(std::move(message));
}

bool sip_tas_invite::xmit_redirect(unsigned code, str::view contact) {
    auto message = begin_response("xmit_redirect", code, copying::via);
    if (!message)
        return false;
    sip_add_contact(*message, contact);
    return send_response(std::move(message));
}

bool sip_tas_invite::xmit_reject(unsigned code, const sip_invite_reject& reject) {
    auto message = begin_response("xmit_reject", code, copying::via, reject.phrase);
    if (!message)
        return false;
    sip_add_q850_reason(*message, reject.cause);
    sip_add_user_user(*message, reject.user_user);
    if (code != 401) // a caller is challenged by 407, so a 401 has no challenge
        add_conditions(*message, reject.challenge);
    return send_response(std::move(message));
}

} // namespace tarv_os
