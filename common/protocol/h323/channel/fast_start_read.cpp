#include "common/protocol/h323/channel/fast_start.h"
#include "common/protocol/h323/h245/ice_description.h"
#include "common/protocol/h323/h245/media_key.h"

namespace tarv_os {

namespace {

// Combines the two elements of each codec into one entry, as seen from this side.
class element_reader {
public:
    enum class list : uint8_t { offer, answer };
    element_reader(list kind, const fast_start_rules& rules) : kind_(kind), rules_(rules) {}

    channels read(packet_list& elements);
    channel_numbers opened; // channels opened by an answer

private:
    struct coder_elements {
        coder_entry entry;
        bool forward = false, reverse = false;
    };

    packet read_element(packet encoded);
    void read_media(const h245_open_channel& element, const h245_media& media);
    void read_own_transmit(coder_entry& entry, const h245_open_channel& element);
    void read_own_receive(coder_entry& entry, const h245_open_channel& element);

    const list kind_;
    const fast_start_rules& rules_;
    channels descriptor_;
    std::vector<coder_elements> coders_;
};

channels element_reader::read(packet_list& elements) {
    packet_list kept;
    for (packet& element : elements)
        if (packet passed = read_element(std::move(element)))
            kept.add(std::move(passed));
    elements = std::move(kept);
    for (const auto& [entry, forward, reverse] : coders_)
        if (reverse && (forward || entry.coder == coder::dtmf))
            descriptor_.add_coder(entry);
    return std::move(descriptor_);
}

// Reads one element of the list. The returned packet replaces it there.
packet element_reader::read_element(packet encoded) {
    const auto element = fast_start_decode(encoded, rules_.trace);
    if (!element)
        return encoded;
    if (const auto* key = std::get_if<h245_sdes_key>(&element->data)) {
        if (!descriptor_.key.suite)
            descriptor_.key = sdes_key_decode(*key, rules_.protection.secret);
        return {};
    }
    if (const auto* wrapped = std::get_if<h245_wrapped_item>(&element->data)) {
        packet item(wrapped->content);
        item.set_sort_key(wrapped->tag);
        return item;
    }
    if (const auto* ice = std::get_if<h245_ice_data>(&element->data);
        ice && ice->section < std::size(ice_sections))
        if (auto section = ice_decode(ice->description, rules_.trace))
            descriptor_.*ice_sections[ice->section] = std::move(*section);
    if (const h245_media* media = element->media())
        read_media(*element, *media);
    return encoded;
}

void element_reader::read_media(const h245_open_channel& element, const h245_media& media) {
    auto known = std::ranges::find(coders_, media.coder, [](auto& c) { return c.entry.coder; });
    if (known == coders_.end())
        known = coders_.insert(known, {{.coder = media.coder}});
    (element.reverse ? known->reverse : known->forward) = true;
    if (!element.reverse)
        known->entry.number = element.number;

    // In the peer's offer, a reverse element is a channel in which we would send.
    const bool own_transmit = element.reverse == (kind_ == list::offer);
    if (own_transmit || media.coder == coder::dtmf)
        read_own_transmit(known->entry, element);
    else
        read_own_receive(known->entry, element);
    if (media.coder != coder::dtmf)
        (own_transmit ? opened.xmit : opened.recv).push_back(element.number);
    if (media.coder == coder::switch_pcm) {
        descriptor_.id = media.switch_id;
        descriptor_.device = media.switch_device;
    }
}

void element_reader::read_own_transmit(coder_entry& entry, const h245_open_channel& element) {
    const h245_media& media = *element.media();
    const h245_rtp_parameters rtp = element.rtp.value_or(h245_rtp_parameters{});
    entry.xmit = media.packet_time;
    entry.pt = dynamic_payload_type(rtp.payload_type ? rtp.payload_type : media.payload_type);
    entry.flags =
        (media.silence || rtp.silence.value_or(false) ? coder_entry::silence_compression : 0) |
        (media.h235_suite ? coder_entry::srtp : 0);
    if (rtp.media) {
        entry.addr = rtp.media->ip;
        entry.port = rtp.media->port;
    }
}

void element_reader::read_own_receive(coder_entry& entry, const h245_open_channel& element) {
    const h245_media& media = *element.media();
    entry.recv = media.packet_time;
    if (const auto group = element.rtp ? element.rtp->media : std::nullopt;
        group && ip_addr_is_multicast(group->ip)) {
        entry.multicast_addr = group->ip;
        entry.multicast_port = group->port;
    }
    if (rules_.h235_media() && !element.h235_key.empty() && !descriptor_.key.suite)
        descriptor_.key = key_decode(element.h235_key,
                                     media.h235_suite ? media.h235_suite : +srtp_suite::aes128_80,
                                     *rules_.protection.h235_key, rules_.trace);
}

} // namespace

channels read_offer(packet_list& elements, const fast_start_rules& rules) {
    return element_reader(element_reader::list::offer, rules).read(elements);
}

channels read_answer(packet_list& elements, channel_numbers& opened,
                     const fast_start_rules& rules) {
    element_reader reader(element_reader::list::answer, rules);
    channels answer = reader.read(elements);
    opened = std::move(reader.opened);
    return answer;
}

// ---- Before the call has a channel

void h323_peer_media::update(const h323_media_message& received) {
    if (const bool announced = (received.efc_features & efc::feature) == efc::feature;
        announced || received.replaces_features)
        efc = announced;
    connected |= received.in == h323_media_message::carrier::connect;
    tunneling = received.tunneling;
    if (received.h245_port) {
        h245_addr = received.h245_addr;
        h245_port = received.h245_port;
    }
    for (const packet& message : received.h245)
        early_h245.add(message);
}

call_media faststart_to_channels(const h323_media_message& setup,
                                 const h323_key_protection& protection, bool trace) {
    const bool has_efc = (setup.efc_features & efc::feature) == efc::feature;
    call_media offer{.command = channels_command::proposal, .faststart = setup.fast_start};
    offer.channels = read_offer(offer.faststart, {.protection = protection, .trace = trace})
                         .encode_as(has_efc ? channels_type::h323efc : channels_type::h323);
    return offer;
}

} // namespace tarv_os
