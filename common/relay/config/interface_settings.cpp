#include "common/relay/config/interface_settings.h"

#include "common/lib/enum_words.h"

namespace tarv_os {

const char* interface_kind_name(interface_kind kind) {
    return enum_words<interface_kind>{"voip", "phys", "sip", "reg"}[kind];
}

const char* protocol_name(voip_protocol protocol) {
    constexpr std::array names{"H323", "SIP", "TSIP", "SIPS", "MGCP", "SCCP-CLI", "SCCP-SRV"};
    const auto number = static_cast<size_t>(protocol);
    return number < names.size() ? names[number] : nullptr;
}

bool is_sip(voip_protocol protocol) {
    return protocol >= voip_protocol::sip && protocol <= voip_protocol::sips;
}

void interface_alias::put(packet& alias_list) const {
    alias_list_put_e164(alias_list, number);
    if (!name.empty())
        alias_list_put(alias_list, alias_entry::of_name(name));
}

coder_config media_options::with_defaults(uint16_t model) {
    return {.coder = model,
            .frame = default_frame,
            .srtp = srtp_suite::aes128_32,
            .keying = srtp_keying::sdes_dtls};
}

bool interface_settings::is_wildcard() const {
    return type == voip_type::registrar && aliases.size() == 1 && aliases[0].number == "*" &&
           aliases[0].name.empty();
}

const char* interface_settings::protocol_word(voip_protocol of_provider) const {
    if (options & voip_option::h225_tls)
        return "SH323";
    return options & voip_option::ras_over_h225 ? "TH323" : protocol_name(of_provider);
}

} // namespace tarv_os
