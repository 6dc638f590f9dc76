#include "common/protocol/h323/channel/master_slave.h"

namespace tarv_os {

static constexpr uint32_t determination_numbers = 1 << 24;

void master_slave::begin(uint8_t terminal_type, bool keep_earlier) {
    terminal_type_ = terminal_type;
    if (keep_earlier && determined())
        return;
    status_ = status::requested;
    send_msd();
}

void master_slave::send_msd() {
    number_ = kernel::get_random() % determination_numbers;
    transport_.send(h245_determination{terminal_type_, number_});
}

void master_slave::recv_msd(const h245_determination& request, bool opening) {
    if (opening && request.terminal_type != terminal_type_) {
        master_ = request.terminal_type < terminal_type_;
    } else if (opening) {
        const uint32_t difference = (request.number - number_) % determination_numbers;
        if (!difference)
            return send_msd();
        master_ = difference < determination_numbers / 2;
    }
    transport_.send(h245_determination_ack{!master_});
}

void master_slave::recv_msd_ack(const h245_determination_ack& ack) {
    master_ = ack.receiver_is_master;
    if (status_ != status::requested)
        return;
    status_ = status::determined;
    transport_.send(h245_determination_ack{!master_});
}

} // namespace tarv_os
