#include "common/protocol/sip/dialog/sip_call_parties.h"

namespace tarv_os {

void sip_call_parties::begin(sip_call_party calling, sip_call_party called) {
    calling_ = std::move(calling);
    called_ = std::move(called);
}

static void add_scheme(ucs2_text& address, str::view scheme) {
    const std::u16string_view units = address;
    if (units.find(u'@') != units.npos && units.find(u':') == units.npos)
        address = ucs2_text(str::utf8_to_ucs2(scheme) + u":" + std::u16string(units));
}

void sip_call_parties::add_uri_scheme(str::view scheme) {
    add_scheme(called_.id, scheme);
    add_scheme(calling_.id, scheme);
}

void sip_call_parties::dial(std::string_view digits) {
    called_.number.append(party_number(party_number::unknown, digits));
}

std::string sip_call_parties::dial_whole(const party_number& whole) {
    const size_t known = called_.number.digits().size();
    if (whole.digits().size() <= known)
        return "";
    called_.number = whole;
    return std::string(whole.digits().substr(known));
}

bool sip_call_parties::connect(const party_number& number) {
    if (!number || number == called_.number)
        return false;
    called_.number = number;
    called_.restricted = number.is_restricted();
    return true;
}

void sip_call_parties::divert_to(const party_number& number) {
    if (number.digits().empty() || number == called_.number)
        return;
    called_.number = number;
    called_.restricted = number.is_restricted();
    diversion_due_ = true;
}

bool sip_call_parties::update_remote_identity(str::view address) {
    if (remote_identity_ == address)
        return false;
    remote_identity_ = address;
    return true;
}

} // namespace tarv_os
