// The searches of a client in the directories of its user.
#pragma once

namespace tarv_os {

class pbx_client_session;

class pbx_client_searches {
public:
    explicit pbx_client_searches(pbx_client_session&) {}
};

} // namespace tarv_os
