#include "common/protocol/sip/negotiation/sip_postponed_channels.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"

namespace tarv_os {

// The postponed offer has the same port as the answer, but an older key and older ICE credentials.
void sip_postponed_channels::drop_if_answered(const channels& answer) {
    if (!given_ || given_->command != channels_command::proposal || answer.coders.empty())
        return;
    const coder_entry& told = answer.coders.front();
    channels offer = channels::decode(given_->channels);
    if (const coder_entry* same = offer.find_coder(told.coder);
        same && entries_share_address(*same, told))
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
