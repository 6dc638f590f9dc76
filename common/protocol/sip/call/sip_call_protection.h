// Whether a call is protected from end to end, as both sides say in X-Siemens-Call-Type.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_call_protection {
public:
    explicit sip_call_protection(const sip_call& call);

    const char* type() const;             // "ST-secure", "ST-insecure" or null
    bool is_secure() const;               // it is the first
    bool read(const SIPMessage& message); // true when the peer says something else than before
    bool take_app_state(bool secure);     // the same for the call layer

private:
    const sip_call& call_;
    bool app_is_secure_; // as the interface or the call layer says
    const char* peer_type_ = nullptr;
};

} // namespace tarv_os
