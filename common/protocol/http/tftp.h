// A read-only TFTP server (RFC 1350) for the web files that are flagged for it.
#pragma once

#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

class tftp_request;

// The TFTP server, which owns its transfers.
class tftp final : public serial {
public:
    MEM_CLASS(tftp, "tftp")

    tftp(const serial& module, socket_provider& provider);
    ~tftp() override;

    void enable();

private:
    void serial_event(serial* sender, event& e) override;
    bool make_room();

    const serial& module_; // provides the trace flag
    const serial_ptr<socket_provider> provider_;
    const serial_ptr<socket> listen_socket_;
    owning_list<tftp_request> requests_;
};

} // namespace tarv_os
