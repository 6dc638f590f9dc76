#include "common/protocol/h323/channel/fast_start.h"
#include "common/protocol/h323/h245/ice_description.h"
#include "common/protocol/h323/h245/media_key.h"

namespace tarv_os {

// ---- Elements

bool element_list::add(const h245_open_channel& element) {
    packet encoded = fast_start_encode(element, rules_.trace);
    if (!encoded)
        return false;
    elements_.add(std::move(encoded));
    return true;
}

bool element_list::add_media(const channels& own, const coder_entry& entry, const stream& how) {
    const h245_media media = media_of(own, entry, how.packet_time, rules_.h235_media());
    h245_open_channel element{
        .number = entry.number,
        .reverse = how.reverse,
        .data = media,
        .rtp = h245_rtp_parameters{
            .media = how.channel,
            .control = transport_address{how.rtp.ip, static_cast<uint16_t>(how.rtp.port + 1)},
            .silence = media.silence,
            .payload_type = entry.pt}};
    if (how.with_key && rules_.h235_media())
        element.h235_key = key_encode(own.key, *rules_.protection.h235_key, rules_.trace);
    return add(element);
}

void element_list::add_sdes_key(const srtp_key& key) {
    if (key.suite && !rules_.h235_media())
        add({.data = sdes_key_encode(key, rules_.protection.secret),
             .rtp = h245_rtp_parameters{.control = transport_address{ip_addr::v4(0, 0, 0, 0), 1},
                                        .silence = false}});
}

void element_list::add_ice(uint8_t number, const candidate_section& section) {
    if (octets description = ice_encode(section, rules_.trace); !description.empty())
        add({.data = h245_ice_data{number, std::move(description)}});
}

void element_list::add_ice(const channels& own, uint64_t coders) {
    static constexpr uint64_t groups[] = {audio_coders | coder_bit(coder::xparent), video_coders,
                                          collaboration_coders, t38_coders};
    for (uint8_t number = 0; number < std::size(groups); ++number)
        if (coders & groups[number])
            add_ice(number, own.*ice_sections[number]);
}

static uint16_t item_tag(const packet& item) {
    return static_cast<uint16_t>(item.sort_key());
}

void element_list::add_wrapped(const packet& item) {
    add({.data = h245_wrapped_item{item_tag(item), octets(item.str())}});
}

// Adds the first item that the call layer has given, if any. A relay leaves it out, because there
// it describes the media of the other leg.
void element_list::add_vendor_item(const packet_list& from_call_layer) {
    const auto item = std::ranges::find_if(from_call_layer, item_tag);
    if (item != from_call_layer.end() && !rules_.relay)
        add_wrapped(*item);
}

// ---- Our proposal

static void propose_entry(element_list& out, const channels& own, const coder_entry& entry) {
    const transport_address rtp{entry.addr, entry.port};
    std::optional<transport_address> group;
    if (entry.multicast_port)
        group = {entry.multicast_addr, entry.multicast_port};
    if (entry.coder != coder::dtmf)
        out.add_media(own, entry,
                      {.packet_time = entry.xmit, .rtp = rtp, .channel = group, .with_key = true});
    out.add_media(own, entry,
                  {.reverse = true, .packet_time = entry.recv, .rtp = rtp, .channel = rtp});
}

enum class key_owner : uint8_t { here, other_leg };
// Whether the peer is offered an SDES key. Our own key is offered only if the setting asks for
// SDES. A key of the other leg's peer is offered unless the setting forbids SDES.
static bool proposes_key(const fast_start_rules& rules, key_owner whose) {
    return rules.keying <= srtp_keying::sdes &&
           (rules.keying != srtp_keying::none || whose == key_owner::other_leg);
}

packet_list make_proposal(const channels& descriptor, const packet_list& from_call_layer,
                          const fast_start_rules& rules) {
    channels own = descriptor;
    if (own.coders.empty() || !entry_has_port(own.coders.front()))
        return {};
    element_list out(rules);
    uint64_t coders = 0;
    for (const coder_entry& entry : own.coders) {
        coders |= coder_bit(entry.coder);
        if (!(entry.flags & coder_entry::off) && !(rules.relay && entry.coder == coder::switch_pcm))
            propose_entry(out, own, entry);
    }
    if (out.empty())
        return {};
    if (proposes_key(rules,
                     own.type == channels_type::remote ? key_owner::other_leg : key_owner::here))
        out.add_sdes_key(own.key);
    out.add_vendor_item(from_call_layer);
    if (rules.no_dtls)
        own.audio.fingerprint = own.t38.fingerprint = {};
    out.add_ice(own, coders);
    return out.take();
}

// ---- The other leg's elements

static packet_list pass_elements(const packet_list& elements, srtp_key key, bool strip_fingerprints,
                                 channel_numbers& opened, const fast_start_rules& rules) {
    element_list out(rules);
    for (const packet& encoded : elements) {
        if (item_tag(encoded)) {
            out.add_wrapped(encoded);
            continue;
        }
        const auto element = fast_start_decode(encoded, rules.trace).value_or(h245_open_channel{});
        const uint16_t number = element.media() ? element.media()->coder : 0;
        if (rules.no_dtmf && (number == coder::dtmf || number == coder::switch_pcm))
            continue;
        if (number && number != coder::dtmf)
            (element.reverse ? opened.xmit : opened.recv).push_back(element.number);
        if (!element.h235_key.empty())
            key = {}; // a key that came encrypted must not be passed on in the clear

        const auto* ice = strip_fingerprints ? std::get_if<h245_ice_data>(&element.data) : nullptr;
        if (!ice) {
            out.add_encoded(encoded);
        } else if (auto section = ice_decode(ice->description, rules.trace)) {
            section->fingerprint = {};
            out.add_ice(ice->section, *section);
        }
    }
    if (!out.empty())
        out.add_sdes_key(key);
    return out.take();
}

packet_list pass_proposal(const packet_list& elements, const srtp_key& key,
                          const fast_start_rules& rules) {
    const bool no_dtls = rules.keying == srtp_keying::no_srtp || rules.keying == srtp_keying::sdes;
    channel_numbers proposed;
    return pass_elements(elements, proposes_key(rules, key_owner::other_leg) ? key : srtp_key{},
                         no_dtls, proposed, rules);
}

packet_list pass_answer(const packet_list& elements, const srtp_key& key, channel_numbers& opened,
                        const fast_start_rules& rules) {
    return pass_elements(elements, key, false, opened, rules);
}

} // namespace tarv_os
