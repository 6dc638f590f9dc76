// Received instant messages (RFC 3428). A message within a call belongs to that call. Any other
// message becomes a control call.
#include "common/lib/document/xml_body.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/dialog/sip_identity.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers.h"

namespace tarv_os {

namespace {

// The contents of a MESSAGE.
struct instant_message {
    SIP_Body::text_kind kind = SIP_Body::text_kind::plain;
    text words; // empty if the message only reports typing
    bool composing = false;
    text from, to, subject, participants; // only set if the message has a CPIM wrapper
};

// The header block of "message/cpim" (RFC 3862) and the text after it. All views point into the
// body.
struct cpim_parts {
    std::optional<std::string_view> content_type, participants, subject, from, to;
    std::string_view inner;
};

cpim_parts sip_read_im_headers(std::string_view body) {
    constexpr size_t line_end = 2;
    cpim_parts parts;
    const std::pair<std::string_view, std::optional<std::string_view>*> fields[] = {
        {"Content-Type", &parts.content_type},
        {"Participants", &parts.participants},
        {"Subject", &parts.subject},
        {"From", &parts.from},
        {"To", &parts.to},
    };
    while (!body.empty()) {
        const std::string_view line = body.substr(0, body.find_first_of("\r\n"));
        body.remove_prefix(std::min(body.size(), line.size() + line_end));
        if (line.empty()) {
            // The text may have headers of its own (RFC 3862, section 2).
            if (!parts.content_type && str::after_prefix(body, "Content-Type:"))
                continue;
            parts.inner = body;
            break;
        }
        const size_t colon = line.find(':');
        if (colon == line.npos)
            continue;
        const size_t start = std::min(line.size(), line.find_first_not_of(' ', colon + 1));
        for (const auto& [name, value] : fields)
            if (str::after_prefix(line, name))
                *value = line.substr(start);
    }
    return parts;
}

// Returns none if the content isn't a text.
std::optional<instant_message> read_text(const SIP_Content_Type& content, std::string_view words) {
    instant_message message;
    if (content.type == sip_content_type::text_html)
        message.kind = SIP_Body::text_kind::html;
    else if (content.type == sip_content_type::text_xml)
        message.kind = SIP_Body::text_kind::xml;
    else if (content.type != sip_content_type::text_plain)
        return std::nullopt;
    const bool latin1 = str::equal_nocase(content.get_param("charset"), "ISO-8859-1");
    message.words = latin1 ? text(str::latin1_to_utf8(words)) : text(words);
    return message;
}

std::optional<instant_message> read_wrapped_text(std::string_view body) {
    constexpr size_t type_limit = 63;
    const cpim_parts parts = sip_read_im_headers(body);
    const SIP_Content_Type content(parts.content_type.value_or("text/plain").substr(0, type_limit));
    std::optional<instant_message> message = read_text(content, parts.inner);
    if (message) {
        const auto given = [](const auto& value) { return value ? text(*value) : text(); };
        message->from = given(parts.from);
        message->to = given(parts.to);
        message->subject = given(parts.subject);
        message->participants = given(parts.participants);
    }
    return message;
}

std::optional<instant_message> read_instant_message(const SIPMessage& request) {
    const std::string body = request.get_body().str();
    const SIP_Content_Type content(request);
    if (content.type == sip_content_type::message_cpim)
        return read_wrapped_text(up_to_zero(body));
    if (content.type != sip_content_type::im_iscomposing)
        return read_text(content, up_to_zero(body));
    const text state = xml_body_reader(body).root("isComposing").child("state").content();
    return instant_message{.composing = str::equal_nocase(state, "active")};
}

// Delivers a decoded message to the call layer.
class message_delivery {
public:
    message_delivery(sip_client& client, sip_tas& tas, const SIPMessage& request,
                     instant_message message)
        : client_(client), tas_(tas), request_(request), message_(std::move(message)),
          identity_(sip_read_identity(request, sip_header::from)),
          sender_(message_.from ? SIP_URI(message_.from) : identity_.uri) {}

    void run() {
        if (sip_call* call = client_.calls.find(request_))
            pass_to(*call);
        else if (!message_.words.empty())
            return offer_as_call();
        tas_.xmit_response(200);
    }

private:
    uint16_t kind() const { return static_cast<uint16_t>(message_.kind); }

    void pass_to(sip_call& call) const {
        call.report_facility(fty_event_im_message{.sender = sender_.user,
                                                  .subject = message_.subject,
                                                  .participants = message_.participants,
                                                  .message = message_.words,
                                                  .typing = message_.composing,
                                                  .kind = kind()});
    }

    void offer_as_call() {
        sip_signaling& sig_app = *client_.sig_app;
        const SIP_URI called(sig_app.registrations.up() ? SIP_To(request_).address
                                                        : std::string(request_.request_uri()));
        sip_control_offer offer{
            .calling = identity_.party(),
            .called = called.get_number(),
            .anonymous = identity_.restricted,
            .pending = &tas_,
        };
        offer.facilities.push_back(fty_event_tarvelonics_message{
            .from = sender_.get_party(),
            .to = (message_.to ? SIP_URI(message_.to) : called).get_party(),
            .priority = static_cast<uint16_t>(SIP_Priority(request_).value),
            .kind = kind(),
            .data = packet(message_.words.view())});
        const std::string shown = SIP_URI(SIP_From(request_).address).get_display_name();
        if (!shown.empty())
            offer.facilities.push_back(fty_event_name_identification{.name = shown});

        offer_control_call(client_, sig_app, std::move(offer));
        if (!client_.port().reliable())
            tas_.xmit_response(100);
    }

    sip_client& client_;
    sip_tas& tas_;
    const SIPMessage& request_;
    const instant_message message_;
    const sip_identity identity_;
    const SIP_URI sender_;
};

void handle_message(sip_client& client, sip_tas& tas, const SIPMessage& request) {
    if (request.get_body().empty())
        tas.xmit_response(200);
    else if (std::optional<instant_message> message = read_instant_message(request))
        message_delivery(client, tas, request, std::move(*message)).run();
    else
        tas.xmit_reject(415);
}

} // namespace

void sip_client::recv_message(sip_tas& tas, SIPMessage& request) {
    note_function("recv_message");
    if (!admission.admit(tas, request, "recv_message"))
        return;
    handle_message(*this, tas, request);
    unregister_if_unused();
}

} // namespace tarv_os
