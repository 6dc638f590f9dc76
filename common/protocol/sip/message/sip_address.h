// Creates addresses for headers that we send.
#pragma once

#include "common/lib/str.h"
#include "common/voip/party.h"

namespace tarv_os {

enum class sip_user_param : uint8_t { keep, drop };
enum class sip_brackets : uint8_t { without, with };

// An address to be written. The object owns its texts, and writes them unchanged. Empty parts are
// omitted.
class sip_address {
public:
    sip_address() = default;
    // Escapes the user, and adds user=phone if it is a number.
    sip_address(str::view host, str::view user, std::u16string_view display_name = {});
    static sip_address from_number_and_host(const ip_addr& host, uint16_t port, str::view user,
                                            str::view display_name = {});

    // Uses the party's number or, if there is none, its name. For a restricted party, leaves out
    // number, name and display name.
    static sip_address from_party(str::view host, const sig_party& party,
                                  str::view display_name = {});
    // '#' is not escaped.
    static sip_address from_party_block(str::view host, const sig_party& party);
    static sip_address from_number_and_name(str::view host, const party_number& number,
                                            std::u16string_view display_name,
                                            str::view phone_context = {});

    std::string to_short_uri() const; // sip:user@host; empty without a host
    // Returns a URI such as sip:user@host:port;user=phone;transport=tcp
    std::string to_uri(sip_user_param param = sip_user_param::keep) const;
    // Like to_uri(), but in angle brackets, with display name and phone context. If there is no
    // user, the display name is used instead, or "anonymous".
    std::string to_name_addr(sip_user_param param = sip_user_param::keep) const;
    std::string to_tel_uri(sip_brackets brackets = sip_brackets::without) const;

    std::string host;
    uint16_t port = 0;
    std::string user;
    std::string display_name;
    std::string user_param, phone_context, transport;
};

} // namespace tarv_os
