// Common base of the modules "remote_media" (SOAP) and "remote_media_json".
#pragma once

#include "common/os/modular.h"
#include "common/protocol/remote_media/remote_media_session.h"

#include <unordered_map>

namespace tarv_os {

// Owns the sessions of its users, and the connections of the servers that have logged in to them.
class remote_media_module : public modular, remote_media_provider {
public:
    explicit remote_media_module(arguments args) : modular(args[0], "MODULAR") {}

    void* get_interface(interface_id id) override;

protected:
    serial* adopt(std::unique_ptr<remote_media_entry> session, serial& user);
    // Returns null if the session is unknown or simulated.
    remote_media_session* find_session(const char* name) const;
    modular_account lookup(const char* user, bool, uint8_t) override;
    // Must be called in the destructor of the derived class, because sessions use its members.
    void delete_sessions();

    remote_media_index index_;

private:
    void delete_session(serial& session) override;
    void module_event(serial* sender, event& e) override;
    void serial_close(const serial_event_close& e) override;

    std::unordered_map<const serial*, std::unique_ptr<remote_media_entry>> sessions_;
};

} // namespace tarv_os
