#include "common/protocol/sip/transaction/sip_building.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/message/sip_headers.h"

#include <algorithm>

namespace tarv_os {

size_t sip_response_length(const SIPMessage& request, size_t least, size_t extra) {
    constexpr size_t usual_headers = 512;
    const size_t request_length = request.size() - 1;
    return std::clamp(request_length + usual_headers + extra, least, SIPMessage::max_size);
}

void sip_copy_headers(SIPMessage& to, const SIPMessage& from,
                      std::initializer_list<sip_header> rows) {
    for (const sip_header row : rows)
        to.copy_header(from, row);
}

void sip_add_text(SIPMessage& message, sip_header row, str::view value) {
    if (!value.empty())
        message.add_header(row, value);
}

void sip_add_contact(SIPMessage& message, str::view address) {
    if (!address.empty())
        message.add_parameter(SIP_Contact(address));
}

void sip_add_routes(SIPMessage& message, const sip_route_set& routes) {
    for (const std::string& route : routes)
        sip_add_text(message, sip_header::route, route);
}

void sip_add_option_tags(SIPMessage& message, sip_header row, sip_option_tag_set tags) {
    if (!tags.empty())
        message.add_parameter(SIP_Option_Tag_List(row, tags));
}

constexpr enum_words<sip_refresher> refresher_names{"", "uac", "uas"};

void sip_add_session_expires(SIPMessage& message, uint32_t seconds, sip_refresher refresher) {
    if (seconds)
        message.add_parameter(SIP_Session_Expires(seconds, refresher_names[refresher]));
}

void sip_add_privacy(SIPMessage& message, bool anonymous) {
    if (anonymous)
        message.add_header(sip_header::privacy, "id");
}

void sip_add_priority(SIPMessage& message, sip_priority priority) {
    sip_add_text(message, sip_header::priority, sip_priority_name(priority));
}

void sip_add_q850_reason(SIPMessage& message, unsigned cause) {
    if (cause)
        message.add_parameter(SIP_Reason(sip_reason_protocol::q850, cause));
}

void sip_add_user_user(SIPMessage& message, const octets& data) {
    if (!data.empty())
        message.add_parameter(SIP_User_To_User(byte_view(data.data(), data.size())));
}

void sip_add_call_options(SIPMessage& message, const sip_call_options& options,
                          sip_option_tag_set require) {
    sip_add_text(message,
                 options.identity_asserted ? sip_header::p_asserted_identity
                                           : sip_header::p_preferred_identity,
                 options.identity);
    sip_add_session_expires(message, options.session_expires, options.refresher);
    sip_add_option_tags(message, sip_header::supported, options.supported);
    sip_add_option_tags(message, sip_header::require, require);
    if (options.kpml)
        message.add_header(sip_header::allow_events, "kpml");
    sip_add_text(message, sip_header::x_siemens_call_type, options.call_type);
}

} // namespace tarv_os
