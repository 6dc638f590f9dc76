// SIP's queries and changes to a channels record.
#pragma once

#include "common/voip/media/channels.h"

namespace tarv_os {

// Payloads that accompany speech, and all payloads that an audio stream may carry.
constexpr uint64_t audio_companions = coder_bits(coder::dtmf, coder::red);
constexpr uint64_t audio_stream_coders =
    audio_coders | audio_companions | coder_bit(coder::xparent);

constexpr uint16_t usual_dtmf_payload_type = 101;
constexpr uint32_t narrowband_rate = 8000;

// Silence is described as a stream to this port, where nobody listens. Port 0 would refuse the
// stream.
constexpr uint16_t discard_port = 9;

constexpr bool coder_among(uint64_t coders, uint16_t coder) {
    return coders & coder_bit(coder);
}
// True if the media end here (LOCAL) or pass through here to the other leg (RELAY).
constexpr bool channels_has_our_ports(channels_type type) {
    return type == channels_type::local || type == channels_type::relay;
}
inline bool entry_is_srtp(const coder_entry& entry) {
    return entry.flags & coder_entry::srtp;
}
bool entry_has_address(const coder_entry& entry); // true for a unicast or multicast address
// Compares addresses and ports.
bool entries_share_address(const coder_entry& a, const coder_entry& b);
// True for the same codec, and for variants that understand each other.
bool coders_match(uint16_t a, uint16_t b);
bool same_candidates(const candidate_section& a,
                     const candidate_section& b); // also compares their credentials

bool channels_has_audio(const channels& record);
bool channels_has_stream(const channels& record, uint16_t number);
// Returns the first entry on a stream that the earlier record doesn't have, or null if there is
// none.
const coder_entry* channels_find_new_stream(const channels& record, const channels& earlier);
bool channels_has_fingerprint(const channels& record);
// True if the record has a key or a DTLS fingerprint.
bool channels_has_srtp(const channels& record);
bool channels_has_open_audio(const channels& record);
// True if the offer begins with T.38. Many gateways keep the line of their audio, closed, before
// it.
bool channels_switches_to_fax(const channels& offer);
uint16_t channels_first_coder(const channels& record); // returns 0 if the record has no entries
// Returns no_payload_type if the record doesn't have the codec.
uint16_t channels_payload_type(const channels& record, uint16_t coder);
bool channels_equal(const channels& a, const channels& b);
// True if the record has the same media with and without SRTP. The codecs of the two may differ.
bool channels_has_srtp_alternatives(const channels& record);
bool channels_mixes_media_kinds(const channels& record);

// Drops an audio stream that the peer has closed, if another one is open. Phones offer audio twice,
// with and without SRTP, and later close one of the streams.
channels channels_without_closed_audio(channels record);
void channels_add_dtmf(channels& record,
                       uint16_t payload_type); // does nothing if the record has DTMF or is empty
// Removes DTMF from the SDP text, too.
void channels_remove_dtmf(channels& record, std::string& sdp);
void channels_remove_cn(channels& record); // replaces G.729 with annex B by G.729 without it
void channels_remove_video(channels& record);
void channels_remove_fingerprints(channels& record);
// Removes all codecs that don't match, and returns the number of remaining entries.
size_t channels_keep_compatible(channels& record, uint16_t coder);
void channels_prefer_coder(channels& record, const coder_entry& preferred);
// Turns the streams into silence. Also drops ICE and DTLS for the audio, because nobody would
// respond.
void channels_silence(channels& record);
coder_entry silent_entry(uint16_t coder, uint16_t packet_time);

// Blanks payload type 101 in the format lists of an SDP text.
void strip_sdp_dtmf(std::string& sdp);

} // namespace tarv_os
