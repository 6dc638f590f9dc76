// Between two H.323 legs the peers hold one H.245 session with each other. Each channel follows it
// just far enough to be able to take over at a pause, and acknowledges capability sets itself.
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

void h323_channel::transit_filter(channel_event_msg& e) {
    if (mode_ != mode::transit && mode_ != mode::start)
        return;
    for (packet message = std::move(e.data); message;) {
        packet rest = message.take_next();
        const h245_tag tag = h245_tag::on(message);
        if (tag.kind == h245_tag::capability_set)
            capabilities_.passed_on(static_cast<uint8_t>(tag.number));
        channels_.relayed_out(tag);
        transport_.send(std::exchange(message, std::move(rest)));
    }
}

void h323_channel::transit_inspect(const h245_message& message, packet encoded) {
    if (const auto* set = std::get_if<h245_capability_set>(&message)) {
        const bool forwarded = std::exchange(tcs_forwarded_, false);
        if (!set->table.empty() && !forwarded && !other_leg_unaware_)
            send_bound(channel_event_msg{capabilities_.stored()});
        if (!set->table.empty() && (forwarded || !other_leg_unaware_))
            return;
    }
    if (state_ != state::opened && state_ != state::opened_efc)
        return;
    if (std::holds_alternative<h245_capability_ack>(message) ||
        std::holds_alternative<h245_end_command>(message) ||
        (std::holds_alternative<h245_user_input>(message) &&
         call_.media_settings().user_input_as_dtmf)) {
        h245_housekeeping(message);
        return;
    }
    const h245_tag tag = h245_tag::of(message);
    channels_.relayed_in(tag);
    tag.put_on(encoded);
    collected_.put_tail(std::move(encoded));
}

// The peer has been paused, and won't tell its capabilities before it hears the other's.
void h323_channel::forward_stored_tcs() {
    if (!capabilities_.stored())
        return;
    tcs_forwarded_ = true;
    send_bound(channel_event_msg{capabilities_.stored()});
}

void h323_channel::collect_messages() {
    collecting_ = true;
}

void h323_channel::flush_messages() {
    collecting_ = false;
    send_collected();
}

void h323_channel::send_collected() {
    if (!collected_.empty())
        send_bound(channel_event_msg{collected_.get_all()});
}

} // namespace tarv_os
