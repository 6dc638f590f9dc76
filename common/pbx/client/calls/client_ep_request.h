// A client's lookup of a number or name: the party that has it, with its presence.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/os/retire.h"
#include "common/os/timer.h"
#include "common/pbx/watch/monitors.h"

namespace tarv_os {

class pbx_client_session;

// The lookup ends when it has answered the client, possibly before start() returns.
class pbx_client_ep_request final : public retirable, private serial, private pbx_presence_info {
public:
    MEM_CLASS(pbx_client_ep_request, "pbx_client_ep_request")
    pbx_client_ep_request(pbx_client_session& session, std::string number, std::string name);
    ~pbx_client_ep_request() override;

    void start();
    void abort(); // ends the lookup when a newer one replaces it

private:
    struct dialogs final : pbx_dialog_info {
        void monitor_state(const endpoint_addr&, bool, uint32_t given) override { rights = given; }
        void set_flags(uint32_t given) override { rights = given; }
        void dialog_added(pbx_connector_api&, bool) override { ++count; }
        void dialog_deleted(pbx_connector_api&) override { --count; }

        uint32_t rights = 0;
        unsigned count = 0;
    };

    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override;
    void presence_flags(uint32_t rights) override { rights_ = rights; }
    void presence_update(const std::vector<fty_event_presence_notify>& entries) override;
    void serial_timeout(context_t) override { complete(); }

    xml_body_node name_target(xml_body_writer& element) const; // adds the requested number and name
    void complete();

    pbx_client_session& session_;
    const std::string number_;
    const std::string name_;
    p_timer timer_;
    dialogs dialogs_;
    uint32_t rights_ = 0;
    bool found_ = false;
    monitor_handle dialog_monitor_;
    monitor_handle presence_monitor_;
};

} // namespace tarv_os
