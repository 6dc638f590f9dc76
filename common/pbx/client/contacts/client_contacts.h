// A user's profiles and contacts, and his own presence, as his client shows them.
#pragma once

#include <cstdint>

namespace tarv_os {

class pbx_client_session;

class pbx_client_contacts {
public:
    explicit pbx_client_contacts(pbx_client_session&) {}

    // At a login: the contacts of that profile, if he has it, else those of his first.
    void report(uint16_t /*profile*/) {}
    void observe() {} // and his own presence, which is shown at once
};

} // namespace tarv_os
