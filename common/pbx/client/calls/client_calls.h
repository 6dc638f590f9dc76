// A user's calls as his client shows them.
#pragma once

namespace tarv_os {

class pbx_client_session;

class pbx_client_calls {
public:
    explicit pbx_client_calls(pbx_client_session&) {}

    void observe() {} // from the login on; the present ones are shown at once
};

} // namespace tarv_os
