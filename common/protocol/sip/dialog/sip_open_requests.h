// The unanswered requests of a call, except INVITE.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/sip/transaction/sip_tac.h"

#include <array>

namespace tarv_os {

// Requests whose outcome the call needs to know.
enum class sip_purpose : uint8_t {
    bye,
    cancel,
    media,        // an UPDATE with an offer
    refresh,      // an UPDATE that keeps the session alive
    dtmf,         // an INFO with a digit
    announcement, // an INFO with a QSIG DISCONNECT: the peer still hears an announcement
    publication,
    message,
    forwarding, // a SERVICE that sets call forwarding
    count
};

// Keeps only the last request for each purpose.
class sip_open_requests {
public:
    sip_tac& add(sip_purpose purpose, sip_tac& request) {
        at(purpose) = &request;
        return request;
    }
    bool has(sip_purpose purpose) const { return open(purpose) != nullptr; }
    bool has(sip_purpose purpose, const sip_transaction& request) const {
        return open(purpose) == &request;
    }
    sip_tac* take(sip_purpose purpose) { return at(purpose).take(); }
    // Returns true if this was the open request for the purpose. It then counts as answered.
    bool take(sip_purpose purpose, const sip_transaction& request) {
        const bool open = has(purpose, request);
        if (open)
            take(purpose);
        return open;
    }

private:
    serial_ptr<sip_tac>& at(sip_purpose purpose) { return open_[static_cast<size_t>(purpose)]; }
    const sip_tac* open(sip_purpose purpose) const { return open_[static_cast<size_t>(purpose)]; }

    std::array<serial_ptr<sip_tac>, static_cast<size_t>(sip_purpose::count)> open_;
};

} // namespace tarv_os
