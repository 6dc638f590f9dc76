#include "common/media/endpoint/local_channel.h"

#include "common/media/endpoint/media_endpoint.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

bool local_channel::bind(serial& binder) {
    owner_.send(binder, channel_event_media_bind_complete{});
    owner_.send(owner_, channel_event_init{{.coder = coder_, .peer_id = peer_id_}});
    return false;
}

void local_channel::send_to_peer(event e) {
    if (serial* peer = owner_.media_peer())
        owner_.send(*peer, std::move(e));
}

void local_channel::ph_send(packet data, uint32_t timestamp, uint32_t payload_type) {
    send_to_peer(ph_event_send{std::move(data), timestamp, payload_type});
}

void local_channel::rtp_dtmf(char digit) {
    send_to_peer(ph_event_dtmf_start{digit});
    send_to_peer(ph_event_dtmf{dtmf_digit(digit)});
}

void local_channel::describe(const void* object, packet& into) {
    const auto& channel = *static_cast<const local_channel*>(object);
    const media_endpoint& owner = channel.owner_;
    const serial* peer = owner.media_peer();
    into.put_tail(lib_string("local_channel(%s.%u) peer=%s.%u id=%x, medialib->id=%x", owner.name(),
                             owner.level(), peer ? peer->name() : "-", peer ? peer->level() : 0,
                             channel.peer_id_, owner.get_id()));
}

// Both sides must choose the same codec, so both use the order in the descriptor with the higher
// id.
uint16_t local_channel_coder(const packet& own, const packet& peer, uint16_t preferred) {
    if (!own || !peer)
        return coder::undefined;
    channels leading = channels::decode(peer), other = channels::decode(own);
    if (leading.id < other.id)
        std::swap(leading, other);
    if (preferred)
        leading.select({.coder = preferred}, {}, peer_place::remote, {});
    for (const coder_entry& entry : leading.coders)
        if (other.find_coder(entry.coder))
            return entry.coder;
    return coder::undefined;
}

} // namespace tarv_os
