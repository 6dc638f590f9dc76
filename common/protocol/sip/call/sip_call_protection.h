// Both sides declare in X-Siemens-Call-Type whether the call is protected from end to end.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_call_protection {
public:
    explicit sip_call_protection(const sip_call& call);

    const char* type() const;             // returns "ST-secure", "ST-insecure" or null
    bool is_secure() const;               // true if the type is "ST-secure"
    bool read(const SIPMessage& message); // returns true if the peer's type has changed
    bool update_app_state(bool secure);   // returns true if the call layer's state has changed

private:
    const sip_call& call_;
    bool app_is_secure_; // the state as set by the interface or the call layer
    const char* peer_type_ = nullptr;
};

} // namespace tarv_os
