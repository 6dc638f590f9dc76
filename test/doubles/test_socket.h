// Doubles for sockets: a provider whose sockets the script plays, and the user of a real provider.
#pragma once

#include "common/protocol/inet/socket.h"
#include "test/doubles/double.h"

namespace tarv_os {

// A socket that the script plays. The steps that match its user's requests set its addresses and
// ports. It lives until its user closes it at the provider.
class test_socket final : public test_double<socket> {
public:
    test_socket(const char* name, uint32_t options) : test_double(name) { this->options = options; }

private:
    void matched_event(serial& receiver, serial& sender, event& e,
                       const script_element& element) override;
};

// The user of one socket of a real provider. Events that the script sends from it go to that
// socket. "test_socket_user" creates it and acts for it.
class socket_user final : public test_double<> {
public:
    using test_double::test_double;
    // Returns null if there is none of that name, or if `name` is null.
    static socket_user* find(const char* name);
};

} // namespace tarv_os
