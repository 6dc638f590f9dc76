#include "common/protocol/sip/negotiation/sip_postponed_channels.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"

namespace tarv_os {

bool sip_postponed_channels::resume(const char* handler) {
    if (!given_)
        return false;
    if (const sip_client* client = call_.client(); client && handler)
        client->note("sip_client::%s(%s.%u) Send postponed_app_channels to call ...", handler,
                     client->name(), client->level());
    call_.send_to_call_user(*std::exchange(given_, std::nullopt));
    return true;
}

} // namespace tarv_os
