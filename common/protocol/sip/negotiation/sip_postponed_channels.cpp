#include "common/protocol/sip/negotiation/sip_postponed_channels.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"

#include <algorithm>

namespace tarv_os {

// The postponed channels have the same port as the answer, but an older key and older ICE
// credentials. The answer may refuse the first of several streams, and has no address if it comes
// from a phone that holds the call or is on hold.
void sip_postponed_channels::drop_if_answered(const channels& answer) {
    if (has_assumed_answer())
        return drop();
    const auto open = std::ranges::find_if(answer.coders, entry_has_port);
    if (!given_ || open == answer.coders.end())
        return;
    const channels earlier = channels::decode(given_->channels);
    if (std::ranges::any_of(earlier.coders, [&](const coder_entry& entry) {
            return entry.coder == open->coder && entry.port == open->port &&
                   (entry.addr == open->addr || !entry_has_address(*open));
        }))
        drop();
}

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
