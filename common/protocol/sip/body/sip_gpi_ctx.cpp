#include "common/protocol/sip/body/sip_gpi_ctx.h"

#include "common/protocol/sip/body/sip_dialog_info.h"
#include "common/protocol/sip/message/sip_address.h"

namespace tarv_os {

static uint32_t next_gpi_sequence = 0;

sip_gpi_ctx::sip_gpi_ctx(const call_identifier& dialog_id)
    : sequence(next_gpi_sequence++), dialog_id(dialog_id) {}

// In a call state, the bits above the low four are flags, such as the direction.
static dialog_info_state dialog_state_of_call(int32_t call_state) {
    constexpr int32_t idle = 0, connected = 5;
    const int32_t progress = call_state & 0x0f;
    if (progress == idle || progress > connected)
        return dialog_info_state::terminated;
    return progress == connected ? dialog_info_state::confirmed : dialog_info_state::early;
}

std::string sip_gpi_ctx::encode_dialog_info(uint32_t version, const text& entity,
                                            str::view domain) const {
    const std::string document = dialog_info_encode({
        .version = version,
        .entity = entity,
        .id = sequence,
        .recipient = recipient,
        .state = dialog_state_of_call(call_state),
        .dialog_id = dialog_id,
        .local_identity = sip_address::from_party_block(domain, local).to_uri(),
        .remote_identity = sip_address::from_party_block(domain, remote).to_uri(),
        .h450 = {.call_type = call_type, .call_state = call_state, .park_position = park_position},
    });
    return document.empty() ? document : document + "\r\n";
}

} // namespace tarv_os
