// The coders of the system by number, with their names, families and payload types.
#pragma once

#include <cstdint>
#include <string_view>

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

constexpr uint64_t coder_bit(uint16_t number) {
    return uint64_t{1} << number;
}

const char* coder_name(uint16_t number);         // null for no coder
uint16_t coder_from_name(std::string_view name); // exact; 0 for none

// Whether the two are of one family: G.723, G.729, T.38 and, unless the choice is exclusive, G.711
// and G.726. DTMF matches nothing.
enum class choice : uint8_t { related, exclusive };
bool coder_compatible(uint16_t a, uint16_t b, choice how);

constexpr uint16_t no_payload_type = 0xffff;
uint16_t coder_static_payload_type(uint16_t number, uint32_t rate);
uint16_t coder_payload_type(uint16_t number, uint32_t rate); // the static one, else the own default

} // namespace tarv_os
