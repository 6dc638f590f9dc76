// Connects a client with the display (GUI) that a special object offers.
#pragma once

#include "common/pbx/watch/monitors.h"

namespace tarv_os {

class pbx_client_session;

class pbx_client_gui_session final : private pbx_gui_info {
public:
    MEM_CLASS(pbx_client_gui_session, "pbx_client_gui_session")
    pbx_client_gui_session(pbx_client_session& session, uint32_t id, const sig_party& target);
    ~pbx_client_gui_session();

    void send(std::string_view command) const; // does nothing while the object is absent

private:
    void state(const endpoint_addr& target, bool up) override;
    void content(const packet& xml) override;
    void command(std::string_view text) override;

    pbx_client_session& session_;
    const uint32_t id_;
    bool up_ = false;
    monitor_handle gui_;
};

} // namespace tarv_os
