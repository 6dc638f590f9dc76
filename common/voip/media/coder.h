// The codecs of the system by number, with their names, families and payload types.
#pragma once

#include "common/lib/str.h"

namespace tarv_os {

namespace coder {
enum : uint16_t {
    undefined,
    g711a,
    g711u,
    g723_53,
    g723_63,
    g729,
    g729a,
    g729b,
    g729ab,
    g726_40,
    g726_32,
    g726_24,
    g726_16,
    t38tcp,
    t38udp,
    gsm,
    dvi4,
    lpc,
    l16,
    ilbc,
    speex,
    dtmf,
    cn,
    red,
    g722,
    g7221,
    text_msg = 27,
    switch_pcm,
    xparent_audio,
    xparent,
    hdlc,
    h264,
    h263,
    h263_1998,
    h261,
    ms_rta,
    ms_rtv,
    linear_8k,
    linear_16k,
    unknown_audio,
    unknown_video,
    jrfb,
    data,
    count,
};
}

// Sets of codecs, with one bit for each number.
constexpr uint64_t coder_bit(uint16_t number) {
    return number < coder::count ? uint64_t{1} << number : 0;
}
constexpr uint64_t coder_bits(uint16_t first, uint16_t last) {
    return (coder_bit(last) << 1) - coder_bit(first);
}
constexpr uint64_t audio_coders = coder_bits(coder::g711a, coder::g726_16) |
                                  coder_bits(coder::gsm, coder::speex) |
                                  coder_bits(coder::g722, coder::g7221) | coder_bit(coder::ms_rta) |
                                  coder_bit(coder::unknown_audio);
constexpr uint64_t video_coders = coder_bits(coder::h264, coder::h261) | coder_bit(coder::ms_rtv) |
                                  coder_bit(coder::unknown_video);
constexpr uint64_t collaboration_coders = coder_bits(coder::jrfb, coder::data);
constexpr uint64_t t38_coders = coder_bits(coder::t38tcp, coder::t38udp);

const char* coder_name(uint16_t number);  // null if there is none
const char* coder_text(uint16_t number);  // its name; "-" if there is none
uint16_t coder_from_name(str::view name); // exact match; 0 if there is none

enum class coder_match : uint8_t { related, exclusive };
// True if the two codecs are of one family: G.723, G.729, T.38 and, unless the match is exclusive,
// G.711 and G.726. DTMF matches nothing.
bool coder_compatible(uint16_t a, uint16_t b, coder_match how);

constexpr uint16_t no_payload_type = 0xffff;
uint16_t coder_static_payload_type(uint16_t number, uint32_t rate); // RFC 3551
uint16_t coder_payload_type(uint16_t number, uint32_t rate); // the static one, else our default

} // namespace tarv_os
