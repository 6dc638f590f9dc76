#include "common/protocol/sip/service/sip_instant_message.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_text.h"

namespace tarv_os {

static constexpr std::array instant_message_types = {
    sip_content_type::text_plain, sip_content_type::text_html, sip_content_type::text_xml};

// Replaces line ends, so that a value can't start a new line.
static std::string cpim_line(const char* name, std::string value) {
    std::ranges::replace_if(
        value, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return lib_string("%s: %s\r\n", name, value);
}

static std::string cpim_address(const sig_party& party, const text& domain) {
    const std::string user = party.name ? party.name.utf8() : lib_string("%n", party.number);
    if (!party.name && party.number.digits().empty())
        return lib_string("<sip:%s>", domain.c_str());
    return lib_string("<sip:%s@%s>", user, domain.c_str());
}

static SIP_Body wrapped_page_message(const sip_call& call,
                                     const fty_event_tarvelonics_message& message) {
    const text& domain = call.client()->domain;
    std::string from = cpim_address(message.from, domain);
    if (call.parties.calling().name)
        from = lib_string("\"%s\" %s", sip_escape_quoted(call.parties.calling().name.utf8()), from);

    SIP_Body body(sip_content_type::message_cpim);
    body.append_text(cpim_line(
        "To", cpim_address({call.parties.called().number, call.parties.called().id}, domain)));
    body.append_text(cpim_line("From", from));
    body.printf("Subject: Instant Message\r\nContent-Type: %s; charset=UTF-8\r\n\r\n",
                sip_content_type_name(instant_message_types.at(message.kind)));
    return body;
}

static void send_instant_message(sip_call& call, const sip_message_request& request) {
    call.requests.add(sip_purpose::message, call.client()->new_request())
        .xmit_message_request(call.dialog, request);
}

void sip_send_page_message(sip_call& call, const fty_event_tarvelonics_message& message) {
    if (call.requests.has(sip_purpose::message))
        return;
    if (message.kind >= instant_message_types.size())
        return call.process_net_event(
            sig_event_rel{.cause = cause_ie::of(cause_incompatible_destination)});

    const bool same_vendor =
        call.client()->peer.same_vendor() || call.sig_app.registrations.at_same_vendor();
    SIP_Body body = same_vendor
                        ? wrapped_page_message(call, message)
                        : SIP_Body(instant_message_types[message.kind], {.charset = "UTF-8"});
    body.append(message.data);
    const bool known_priority = message.priority <= static_cast<uint16_t>(sip_priority::emergency);
    send_instant_message(call,
                         {.body = body,
                          .priority = known_priority ? static_cast<sip_priority>(message.priority)
                                                     : sip_priority::none});
}

static SIP_Body session_message_body(const fty_event_im_message& message) {
    const sip_content_type type = message.kind < instant_message_types.size()
                                      ? instant_message_types[message.kind]
                                      : sip_content_type::octet_stream;
    if (!message.subject && !message.participants)
        return SIP_Body::of(type, message.message,
                            {.charset = type == sip_content_type::text_plain ? "UTF-8" : ""});

    SIP_Body body(sip_content_type::message_cpim);
    if (message.subject)
        body.append_text(cpim_line("Subject", message.subject.c_str()));
    if (message.participants)
        body.append_text(cpim_line("Participants", message.participants.c_str()));
    if (type != sip_content_type::octet_stream) {
        body.printf("\r\nContent-Type: %s; charset=utf-8\r\n\r\n", sip_content_type_name(type));
        body.append_text(message.message);
    }
    return body;
}

static void send_typing_indication(sip_call& call, bool typing) {
    if (call.client()->peer.accepts_typing()) { // typing notifications (RFC 3994)
        SIP_Body body(sip_content_type::im_iscomposing);
        body.printf("<?xml version='1.0' encoding='UTF-8'?>\r\n"
                    "<isComposing xmlns='urn:ietf:params:xml:ns:im-iscomposing'"
                    " xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance'>\r\n"
                    "<state>%s</state>\r\n"
                    "</isComposing>\r\n",
                    typing ? "active" : "idle");
        return send_instant_message(call, {.body = body});
    }
    SIP_Body body(sip_content_type::xml);
    body.printf("<?xml version='1.0'?>\r\n"
                "<KeyboardActivity>\r\n"
                "<status status='%s'/>\r\n"
                "</KeyboardActivity>\r\n",
                typing ? "type" : "idle");
    call.client()->new_request().xmit_info_request(call.dialog, {.body = body});
}

void sip_send_session_message(sip_call& call, const fty_event_im_message& message) {
    if (message.message)
        send_instant_message(call, {.body = session_message_body(message)});
    else
        send_typing_indication(call, message.typing);
}

} // namespace tarv_os
