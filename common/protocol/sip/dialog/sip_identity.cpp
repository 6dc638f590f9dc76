#include "common/protocol/sip/dialog/sip_identity.h"

#include "common/protocol/sip/message/sip_headers.h"
#include "common/voip/signaling.h"

namespace tarv_os {

ucs2_text sip_identity::display_name() const {
    return ucs2_text::from_utf8(uri.get_display_name());
}

sig_party sip_identity::party() const {
    constexpr size_t number_size = 32;
    sig_party named = uri.get_number({.size = number_size});
    if (restricted) {
        const str::view digits = named.number ? str::view(uri.user) : str::view();
        named.number = sip_digits_to_q931_presentation(digits, true, number_size);
    }
    return named;
}

fty_event_name_identification sip_identity::name_facility(uint32_t kind) const {
    return {.kind = kind,
            .name = uri.get_display_name(),
            .name_ucs2 = display_name(),
            .restricted = restricted};
}

void sip_identity::add_name(packet_list& facilities, uint32_t kind) const {
    if (display_name())
        facilities.add(event_to_packet(name_facility(kind)));
}

sip_identity sip_read_identity(const SIPMessage& message, std::optional<sip_header> last_resort) {
    sip_identity found{.address = SIP_P_Asserted_Identity(message).text,
                       .restricted = SIP_Privacy(message).is_private()};
    if (!found)
        found.address = SIP_P_Preferred_Identity(message).text;
    if (!found && message.has_header(sip_header::remote_party_id)) {
        const SIP_Remote_Party_ID remote_party(message);
        found.address = remote_party.address;
        found.restricted = remote_party.is_private();
    }
    if (!found && last_resort)
        found.address = SIP_From(message.header(*last_resort)).address;
    found.uri.parse(found.address);
    return found;
}

} // namespace tarv_os
