// Proposals and answers of fast start: lists of encoded OpenLogicalChannel structures, the
// elements. A forward element describes what the proposing side sends, a reverse element what it
// receives.
//
// Between devices of the same vendor, further elements carry the SDES key, ICE data, and wrapped
// items of the call layer. Unwrapped items are packets with a sort key.
#pragma once

#include "common/protocol/h323/channel/logical_channels.h"
#include "common/protocol/h323/channel/media_selection.h"

namespace tarv_os {

struct fast_start_rules {
    h323_key_protection protection;
    uint8_t keying = srtp_keying::none;
    bool relay = false;
    bool no_dtls = false;
    bool no_dtmf = false;
    bool trace = false;

    bool h235_media() const { return protection.h235_key.has_value(); }
};

// ---- fast_start_read.cpp. Removes key elements from the list and unwraps wrapped items.

channels read_offer(packet_list& elements, const fast_start_rules& rules);
channels read_answer(packet_list& elements, channel_numbers& opened, const fast_start_rules& rules);

// ---- fast_start_offer.cpp

// Collects encoded elements. Elements that can't be encoded are left out.
class element_list {
public:
    explicit element_list(const fast_start_rules& rules) : rules_(rules) {}

    // Properties of an element besides its codec.
    struct stream {
        bool reverse = false;
        uint16_t packet_time = 0;
        transport_address rtp;                    // RTCP uses the next port
        std::optional<transport_address> channel; // mediaChannel
        bool with_key = false;
    };
    bool add_media(const channels& own, const coder_entry& entry, const stream& how);
    void add_sdes_key(const srtp_key& key);
    // Adds the ICE sections of the media that the codecs need.
    void add_ice(const channels& own, uint64_t coders);
    void add_ice(uint8_t number, const candidate_section& section);
    void add_wrapped(const packet& item);
    void add_vendor_item(const packet_list& from_call_layer);
    void add_encoded(packet element) { elements_.add(std::move(element)); }

    bool empty() const { return elements_.empty(); }
    packet_list take() { return std::move(elements_); }

private:
    bool add(const h245_open_channel& element);

    const fast_start_rules& rules_;
    packet_list elements_;
};

// The sections of a descriptor by their numbers in ICE elements.
inline constexpr candidate_section channels::*ice_sections[] = {&channels::audio, &channels::video,
                                                                &channels::collab, &channels::t38};

// Creates the elements of a proposal. None if the descriptor has no port to receive media.
packet_list make_proposal(const channels& own, const packet_list& from_call_layer,
                          const fast_start_rules& rules);

// Convert elements received from the other leg for this leg's peer. An answer also returns the
// channels that it opens.
packet_list pass_proposal(const packet_list& elements, const srtp_key& key,
                          const fast_start_rules& rules);
packet_list pass_answer(const packet_list& elements, const srtp_key& key, channel_numbers& opened,
                        const fast_start_rules& rules);

// ---- fast_start_answer.cpp

// Settles the key exchange: afterwards both descriptors have SDES keys, or both have DTLS
// fingerprints, or neither has any.
void adopt_sdes_keys(channels& peer, channels& own, const fast_start_rules& rules);

struct answer_policy {
    bool peers_preference = false;
    bool peers_packet_times = false;
    bool peers_dtmf_type = false; // use the peer's payload type for DTMF
};

struct fast_start_answer {
    packet_list elements;
    media_selection selection;
    channel_numbers opened;
};

// Whether the two sides have a common codec for audio or fax.
bool has_common_codec(const channels& peer, const channels& own);
// Selects codecs and creates the answer. None if there is no common codec for audio or fax.
std::optional<fast_start_answer> select_answer(const channels& peer, const channels& own,
                                               answer_policy policy,
                                               const packet_list& from_call_layer,
                                               const fast_start_rules& rules);
media_selection adopt_answer(const channels& answer, const channels& own);

} // namespace tarv_os
