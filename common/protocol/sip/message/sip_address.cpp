#include "common/protocol/sip/message/sip_address.h"

#include "common/protocol/sip/message/sip_number.h"
#include "common/protocol/sip/message/sip_text.h"

namespace tarv_os {

constexpr size_t max_address_user = 127;
constexpr size_t max_address_context = 127;
constexpr size_t max_address_display_name = 255;
constexpr size_t max_escaped_display_name = 512;

sip_address::sip_address(str::view host, str::view user, std::u16string_view display_name)
    : host(host), user(sip_escape_user(user, max_address_user)),
      display_name(str::ucs2_to_utf8(display_name, max_address_display_name)),
      user_param(sip_is_number(user) ? "phone" : "") {}

sip_address sip_address::from_number_and_host(const ip_addr& host, uint16_t port, str::view user,
                                              str::view display_name) {
    sip_address address(lib_string("%#a", host), user);
    address.port = port;
    address.display_name = display_name;
    return address;
}

sip_address sip_address::from_party_block(str::view host, const sig_party& party) {
    sip_address address(host, "");
    if (party.number.is_restricted())
        return address;
    if (party.number.digits().empty()) {
        address.user = str::ucs2_to_utf8(party.name, max_address_user);
        return address;
    }
    address.user = sip_q931_to_text(party.number, max_address_user);
    address.user_param = "phone";
    return address;
}

sip_address sip_address::from_party(str::view host, const sig_party& party,
                                    str::view display_name) {
    sip_address address = from_party_block(host, party);
    if (!party.number.digits().empty())
        address.user = sip_escape_user(address.user, max_address_user);
    if (!party.number.is_restricted())
        address.display_name = display_name;
    return address;
}

sip_address sip_address::from_number_and_name(str::view host, const party_number& number,
                                              std::u16string_view display_name,
                                              str::view phone_context) {
    sip_address address(host, sip_q931_to_text(number), display_name);
    address.user_param = "phone";
    address.phone_context = str::copy(phone_context, max_address_context);
    return address;
}

// ---- Writing

static std::string optional_parameter(const char* name, std::string_view value) {
    return value.empty() ? "" : lib_string(";%s=%s", name, value);
}

static std::string user_parameter_of(const sip_address& address, sip_user_param choice) {
    return choice == sip_user_param::keep ? optional_parameter("user", address.user_param) : "";
}

static std::string host_and_port_of(const sip_address& address) {
    return address.port ? lib_string("%s:%u", address.host, address.port) : address.host;
}

std::string sip_address::to_short_uri() const {
    if (host.empty())
        return "";
    return user.empty() ? "sip:" + host : lib_string("sip:%s@%s", user, host);
}

std::string sip_address::to_uri(sip_user_param param) const {
    std::string uri;
    if (!host.empty())
        uri = lib_string("sip:%s%s%s", user, user.empty() ? "" : "@", host_and_port_of(*this));
    else if (!user.empty())
        uri = "sip:" + user;
    return uri + user_parameter_of(*this, param) + optional_parameter("transport", transport);
}

std::string sip_address::to_name_addr(sip_user_param param) const {
    std::string text;
    if (!user.empty() && !display_name.empty())
        text = lib_string("\"%s\" ", sip_escape_quoted(display_name, max_escaped_display_name));
    const std::string& name = user.empty() ? display_name : user;
    text += "<sip:" + (name.empty() ? "anonymous" : name);
    text += optional_parameter("phone-context", phone_context);
    if (host.empty())
        return text + user_parameter_of(*this, param) + ">";
    return lib_string("%s@%s%s%s>", text, host_and_port_of(*this), user_parameter_of(*this, param),
                      optional_parameter("transport", transport));
}

std::string sip_address::to_tel_uri(sip_brackets brackets) const {
    const std::string uri = "tel:" + user + optional_parameter("phone-context", phone_context);
    return brackets == sip_brackets::with ? "<" + uri + ">" : uri;
}

} // namespace tarv_os
