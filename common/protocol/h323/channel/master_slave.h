// Determines the master of an H.245 session, which decides in a conflict.
#pragma once

#include "common/protocol/h323/channel/h245_transport.h"

namespace tarv_os {

class master_slave {
public:
    explicit master_slave(h245_transport& transport) : transport_(transport) {}

    void begin(uint8_t terminal_type, bool keep_earlier);
    void forget() { status_ = status::none; }
    void send_msd();

    // Determines the master only while a session is being opened. Later requests get the known
    // result.
    void recv_msd(const h245_determination& request, bool opening);
    void recv_msd_ack(const h245_determination_ack& ack);

    bool determined() const { return status_ == status::determined; }
    bool is_master() const { return master_; }

private:
    enum class status : uint8_t { none, determined, requested };

    h245_transport& transport_;
    status status_ = status::none;
    bool master_ = false;
    uint8_t terminal_type_ = 0;
    uint32_t number_ = 0;
};

} // namespace tarv_os
