// The device's command service, for tests that reach modules in the same way as the web server.
//
//     const auto commands = command_service::start("CMD0");
//
// A login goes to the module that its domain begins with, "PBX0/ADMIN", and asks for a session.
// Commands and messages then go to that session; "mod cmd NAME ..." goes to the module NAME.
#pragma once

#include "common/os/module.h"
#include "common/os/services.h"

#include <functional>
#include <map>

namespace tarv_os {

class command_service final : public cmdx, public module_entity {
public:
    static std::unique_ptr<command_service> start(const char* instance_name);
    explicit command_service(arguments args);
    ~command_service() override;

    std::string device_module; // checks logins without a domain, which fail if this is empty
    text admin_password;       // lets the user "admin" into any module, if given in the clear
    bool clear_passwords = false;
    // Returns the pieces of output with which the service answers a command. If there are none, the
    // command goes to its module.
    std::function<std::vector<std::string>(const std::string& command)> output_of;
    packet upload_result; // answer to the last piece of an upload
    // Sends upload_result in answer to all pieces before the last one instead.
    bool upload_result_comes_early = false;
    uint32_t ticks_to_upload = 0; // time needed for each piece of an upload

    // Data that clients have written to the service's streams.
    std::vector<std::string> commands; // commands and configuration lines
    std::vector<std::string> logins;   // "user@domain"
    std::string uploaded;
    bool upload_complete = false;

    size_t stream_count() const { return streams_.size(); }

    serial* get_serial() override { return this; }
    serial* create_cmd(serial& user, context_t context, const char* name, bool trace) override;
    bool needs_clear_password() override { return clear_passwords; }

private:
    class stream;
    void serial_event(serial* sender, event& e) override;

    std::map<const serial*, std::unique_ptr<stream>> streams_;
};

} // namespace tarv_os
