// The end-to-end protection of a call, as both sides declare it in X-Siemens-Call-Type.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_call_protection {
public:
    explicit sip_call_protection(const sip_call& call);

    const char* type() const;             // "ST-secure", "ST-insecure" or null
    bool is_secure() const;               // it is "ST-secure"
    bool read(const SIPMessage& message); // true if the peer's type has changed
    bool update_app_state(bool secure);   // the same for the call layer

private:
    const sip_call& call_;
    bool app_is_secure_; // as set by the interface or the call layer
    const char* peer_type_ = nullptr;
};

} // namespace tarv_os
