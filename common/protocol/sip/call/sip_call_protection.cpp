#include "common/protocol/sip/call/sip_call_protection.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static constexpr char secure_call_type[] = "ST-secure";
static constexpr char insecure_call_type[] = "ST-insecure";

sip_call_protection::sip_call_protection(const sip_call& call)
    : call_(call), app_is_secure_(call.sig_app.has(sip_option::secure_call_type)) {}

bool sip_call_protection::is_secure() const {
    return call_.sig_app.has(sip_option::secure_call_type) && call_.provider.is_tls() &&
           call_.media.offers_srtp() && app_is_secure_ && peer_type_ == secure_call_type;
}

const char* sip_call_protection::type() const {
    if (!call_.sig_app.has(sip_option::secure_call_type))
        return nullptr;
    return is_secure() ? secure_call_type : insecure_call_type;
}

bool sip_call_protection::read(const SIPMessage& message) {
    const char* before = std::exchange(peer_type_, nullptr);
    if (call_.provider.is_tls()) {
        const std::string_view said = message.header(sip_header::x_siemens_call_type);
        if (str::contains(said, secure_call_type))
            peer_type_ = secure_call_type;
        else if (str::contains(said, insecure_call_type))
            peer_type_ = insecure_call_type;
    }
    return peer_type_ != before;
}

bool sip_call_protection::update_app_state(bool secure) {
    return std::exchange(app_is_secure_, secure) != secure;
}

} // namespace tarv_os
