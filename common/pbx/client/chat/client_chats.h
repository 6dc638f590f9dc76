// The chats and meetings of a client.
#pragma once

namespace tarv_os {

class pbx_client_session;

class pbx_client_chats {
public:
    explicit pbx_client_chats(pbx_client_session&) {}

    void observe() {} // takes the chats that others open
};

} // namespace tarv_os
