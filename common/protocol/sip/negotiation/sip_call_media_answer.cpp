// Who answers an offer of the peer: the channel, when the media end or are relayed here, or the
// call layer.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"

namespace tarv_os {

bool sip_call_media::ends_in_channel() const {
    return call_.channel() && app_type_ == channels_type::local;
}

bool sip_call_media::switches_to_fax() const {
    return channels_first_coder(net_.record) == coder::t38udp &&
           current_coder().coder != coder::t38udp;
}

// A relay needn't ask the other side while its coder stays, or when it can convert to the new one.
bool sip_call_media::relay_can_answer() const {
    const sip_channel* channel = call_.channel();
    if (!channel || app_type_ != channels_type::relay)
        return false;
    return channels_first_coder(net_.record) == current_coder().coder ||
           (channel->local_fax && !switches_to_fax());
}

void sip_call_media::answer_from_channel() {
    change_state(sip_media_state::await_answer);
    call_.channel()->get_local_answer();
}

// A far side without T.38 can only choose the present coder when the offer has it.
void sip_call_media::ask_call_layer() {
    if (switches_to_fax() && !channels_has_audio(net_.record)) {
        net_.record.add_coder(current_coder());
        net_.modifying = true;
    }
    give_channels();
}

void sip_call_media::get_answer() {
    if (ends_in_channel())
        return answer_from_channel();
    if (app_type_ != channels_type::relay || app_offer_.empty())
        return give_channels();
    change_state(sip_media_state::await_answer);
    get_remote_answer();
}

void sip_call_media::get_answer_for_reinvite(bool retrieves_call) {
    if (ends_in_channel())
        return answer_from_channel();
    if (!relay_can_answer())
        return ask_call_layer();
    // A paused channel answers when the retrieval lets it go on.
    if (!retrieves_call || call_.channel()->state() != sip_channel::state_id::paused)
        answer_from_channel();
}

void sip_call_media::get_answer_for_update(bool retrieves_call) {
    if (ends_in_channel())
        return answer_from_channel();
    if (!relay_can_answer())
        return ask_call_layer();
    if (retrieves_call)
        return;
    change_state(sip_media_state::await_answer);
    call_.send_to_call_user(
        sig_event_channels{.media = {.channels = net_.record.encode_as(channels_type::relay),
                                     .command = channels_command::select}});
}

void sip_call_media::get_offer() {
    sip_channel* channel = call_.channel();
    if (ends_in_channel() || (channel && channel->local_fax && app_type_ == channels_type::relay))
        channel->get_local_offer();
    else
        give_channels();
}

// The last offer of the call layer comes again, as its answer.
void sip_call_media::get_remote_answer() {
    call_.note("sip_call::get_remote_answer(0x%X)", call_.call_number);
    call_.send_to_call_user(sig_event_channels{
        .media = {.channels = app_offer_.record.encode(), .command = channels_command::select}});
}

} // namespace tarv_os
