// The session descriptions that a call receives and sends.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/protocol/sip/negotiation/sip_call_media.h"
#include "common/protocol/sip/transaction/sip_tac.h"

namespace tarv_os {

class sip_call_sdp {
public:
    sip_call_sdp(sip_call& call, sip_descriptions& said) : call_(call), said_(said) {}

    // What the peer says enters the exchange.
    enum class carrier : uint8_t { request, provisional, success, ack };
    enum class result : uint8_t { rejected, handled, no_change, unusable };
    result read(const char* description, carrier came_in, sip_reinvite_reason reason);

    text write() const;               // none without coders
    text of_app() const;              // the call layer's own text, else written here
    bool app_tells_direction() const; // that text, as media flow now: it knows nothing of holds

    // Instant messages in place of media.
    void begin_message_session(const sip_socket_addr& local);
    bool is_message_session() const { return said_.message_session; }

private:
    sdp::options options() const;
    text fitted(std::string description, sip_session_streams::source from) const;

    sip_call& call_;
    sip_descriptions& said_;
};

} // namespace tarv_os
