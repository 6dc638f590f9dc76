// A PBX whose users have passwords, and clients that log in as one of them.
//
//     client_rig rig;
//     rig.add_account("anna", "10");
//     pbx_client_app client(rig, "anna");
//     EXPECT_EQ(client.ask("contact-remove", {{"id", "7"}}), "ok");
//     EXPECT_EQ(client.updates(), "<remove-contact id='7'/>");
#pragma once

#include "common/pbx/client/client_signature.h"
#include "test/unit/rig/pbx_rig.h"

namespace tarv_os {

// A PBX with the sub-object "CLIENT", on which each user has the password "secret-NAME".
struct client_rig : pbx_rig {
    explicit client_rig(const std::string& options = {}, const std::string& client_options = {});

    // Adds a user with a phone. `attributes` are those of the element <user>, and further elements
    // follow it.
    pbx_phone add_account(const std::string& name, const std::string& number,
                          const std::string& attributes = {},
                          std::vector<std::string> elements = {});

private:
    uint16_t last_port_ = 5000; // media port of the last phone
};

// A client program. Like a real one, it always has a request for updates open. It checks each
// signature.
class pbx_client_app : public event_recorder<> {
public:
    using argument_list = std::vector<std::pair<const char*, std::string>>;

    explicit pbx_client_app(serial& pbx);                 // connects without logging in
    pbx_client_app(serial& pbx, const std::string& name); // connects and logs in
    explicit pbx_client_app(const started_pbx& at) : pbx_client_app(at.pbx().own_serial()) {}
    pbx_client_app(const started_pbx& at, const std::string& name)
        : pbx_client_app(at.pbx().own_serial(), name) {}

    std::string log_in(const std::string& name, const std::string& password,
                       const std::string& profile = {}); // returns the answer

    bool connected() const { return !welcome_.empty(); }
    const std::string& welcome() const { return welcome_; } // answer of the PBX to the login

    // Sends a signed request. `arguments` must contain all signed arguments, with an empty value if
    // absent. Returns "ok", or the whole answer if the request fails.
    std::string ask(const std::string& message, const argument_list& arguments = {});
    // Sends a request whose signature covers any words, and may skip request numbers, so a test can
    // send a wrong signature or number.
    std::string send_signed_as(const std::string& message, const argument_list& arguments,
                               const std::string& signed_words, int number_ahead = 0);
    // Sends an unsigned request.
    std::string post(const std::string& message, const argument_list& arguments);

    std::string updates(); // returns the updates since the last call, with ' instead of "
    uint32_t poll_number() const { return poll_number_; } // number of the next update
    uint32_t next_number() const { return number_; }      // number of the next request
    client_signature keys;

private:
    std::string checked(std::string answer, const char* element);
    void take_update(const std::string& update);
    std::string exchange(const std::string& message, const argument_list& arguments);
    std::string take_answers(); // returns all answers except updates
    void hold_poll();

    uint32_t number_ = 41; // number of the next request
    uint32_t poll_number_ = 7;
    bool polling_ = false;
    std::string welcome_;
    std::string updates_;
};

} // namespace tarv_os
