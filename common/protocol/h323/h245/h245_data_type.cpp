#include "common/protocol/h323/h245/h245_data_type.h"

#include "common/voip/media/coder.h"
#include "common/voip/media/srtp_key.h"

namespace tarv_os {

// Codecs that are sent by number, as our vendor's non-standard data.
static constexpr uint64_t own_audio_forms = coder_bits(coder::g726_40, coder::g726_16) |
                                            coder_bit(coder::xparent) |
                                            coder_bit(coder::switch_pcm);
static constexpr uint64_t h235_audio_forms = coder_bits(coder::g711a, coder::g729ab);

bool h245_has_capability(uint16_t number) {
    return coder_bit(number) &
           (h235_audio_forms | coder_bit(coder::g722) | own_audio_forms | t38_coders);
}

} // namespace tarv_os

namespace tarv_os::h245 {

namespace {

enum class form : uint8_t { capability, channel, mode };

// ---- Audio

// A codec whose capability is the number of frames in a packet.
struct framed_coder {
    uint16_t coder;
    asn1_int8 AudioCapability::*frames;
    uint16_t frame_time; // in milliseconds
    int mode;            // its alternative in AudioMode; 0 if that alternative has contents
};

constexpr framed_coder framed_coders[] = {
    {coder::g711a, &AudioCapability::g711Alaw64k, 1, AudioMode::g711Alaw64k},
    {coder::g711u, &AudioCapability::g711Ulaw64k, 1, AudioMode::g711Ulaw64k},
    {coder::g722, &AudioCapability::g722_64k, 10, AudioMode::g722_64k},
    {coder::g729, &AudioCapability::g729, 10, AudioMode::g729},
    {coder::g729a, &AudioCapability::g729AnnexA, 10, AudioMode::g729AnnexA},
    {coder::g729b, &AudioCapability::g729wAnnexB, 10, 0},
    {coder::g729ab, &AudioCapability::g729AnnexAwAnnexB, 10, 0},
};
constexpr uint16_t g723_frame_time = 30;

const framed_coder* find_framed(uint16_t number) {
    const auto found = std::ranges::find(framed_coders, number, &framed_coder::coder);
    return found == std::end(framed_coders) ? nullptr : found;
}

bool is_g723(uint16_t number) {
    return number == coder::g723_53 || number == coder::g723_63;
}

void put_frames(asn1_context& context, const asn1& frames, int packet_time, int frame_time) {
    constexpr int usual_g711_time = 20;
    if (!packet_time && frame_time == 1)
        packet_time = usual_g711_time;
    frames.put_int(context, std::clamp(packet_time / frame_time, 1, 256) - 1);
}

uint16_t get_packet_time(const asn1_context& context, const asn1& frames, int frame_time) {
    return static_cast<uint16_t>((frames.get_int(context) + 1) * frame_time);
}

// The first octet of our vendor's non-standard data is a codec's number, or one of these values.
enum own_data : uint8_t { sdes_key_data = 0, wrapped_data = 0x80, ice_data = 0x81 };

std::vector<uint8_t> own_coder_data(const h245_media& media, form as) {
    std::vector<uint8_t> data;
    byte_writer out(data);
    out.u8(static_cast<uint8_t>(media.coder));
    if (media.coder == coder::switch_pcm)
        out.u24(0).u32(media.switch_id).bytes(media.switch_device);
    else if (as == form::channel)
        out.u8(media.payload_type);
    return data;
}

h245_data_type read_own_coder(byte_view data) {
    byte_reader in(data);
    h245_media media;
    if (!in.number(1, media.coder) || !media.coder || media.coder >= coder::count)
        return {};
    if (media.coder != coder::switch_pcm)
        in.u8(media.payload_type);
    else if (!in.skip(3) || !in.u32(media.switch_id) || !in.copy(media.switch_device))
        return {};
    return media;
}

h245_data_type read_own_audio(byte_view data) {
    byte_reader in(data);
    uint8_t first = 0, second = 0;
    uint16_t word = 0;
    if (!in.u8(first) || !in.u8(second) || !in.u16(word) || in.left().empty())
        return read_own_coder(data);
    const size_t size = in.left().size();
    if (first == sdes_key_data && !second && size >= 30 && size <= 46)
        return h245_sdes_key{static_cast<uint8_t>(word >> 8), octets(in.left())};
    if (first == wrapped_data)
        return h245_wrapped_item{word, octets(in.left())};
    if (first == ice_data)
        return h245_ice_data{second, octets(in.left())};
    return read_own_coder(data);
}

bool put_audio(asn1_context& context, const AudioCapability& audio, const h245_media& media,
               form as) {
    if (const framed_coder* framed = find_framed(media.coder)) {
        put_frames(context, audio.choose(context, audio.*framed->frames), media.packet_time,
                   framed->frame_time);
    } else if (is_g723(media.coder)) {
        const auto& g7231 = audio.choose(context, audio.g7231);
        put_frames(context, g7231.maxAl_sduAudioFrames, media.packet_time, g723_frame_time);
        g7231.silenceSuppression.put(context, media.silence || as == form::capability);
    } else if (coder_bit(media.coder) & (own_audio_forms | coder_bit(coder::dtmf))) {
        audio.choose(context, audio.nonStandard).put_own(context, own_coder_data(media, as));
    } else {
        return false;
    }
    return true;
}

h245_data_type get_audio(const asn1_context& context, const AudioCapability& audio) {
    for (const framed_coder& framed : framed_coders)
        if (const asn1& frames = audio.*framed.frames; frames.is_present(context))
            return h245_media{framed.coder, get_packet_time(context, frames, framed.frame_time)};
    if (const auto& g7231 = audio.g7231; g7231.is_present(context))
        return h245_media{coder::g723_53,
                          get_packet_time(context, g7231.maxAl_sduAudioFrames, g723_frame_time),
                          g7231.silenceSuppression.get(context)};
    return read_own_audio(audio.nonStandard.get_own(context));
}

// ---- Fax and other data. Bit rates are in units of 100 bit/s.

void put_fax(asn1_context& context, const T38fax& fax, uint16_t number, form as) {
    const bool udp = number == coder::t38udp;
    const auto& protocol = fax.t38FaxProtocol;
    protocol.choose(context, udp ? protocol.udp : protocol.tcp);
    const auto& profile = fax.t38FaxProfile;
    profile.put(context);
    profile.fillBitRemoval.put(context, false);
    profile.transcodingJBIG.put(context, false);
    profile.transcodingMMR.put(context, false);
    profile.version.put_int(context, 0);
    profile.t38FaxRateManagement.put_int(context, udp || as == form::channel
                                                      ? T38FaxProfile::transferredTCF
                                                      : T38FaxProfile::localTCF);
    if (!udp || as != form::channel)
        return;
    const auto& options = profile.t38FaxUdpOptions;
    options.put(context);
    options.t38FaxMaxBuffer.put_int(context, 200);
    options.t38FaxMaxDatagram.put_int(context, 72);
    options.t38FaxUdpEC.put_int(context, T38FaxUdpOptions::t38UDPRedundancy);
}

uint16_t get_fax(const asn1_context& context, const T38fax& fax) {
    if (fax.t38FaxProtocol.udp.is_present(context))
        return coder::t38udp;
    return fax.t38FaxProtocol.tcp.is_present(context) ? coder::t38tcp : coder::undefined;
}

void put_data(asn1_context& context, const DataApplicationCapability& data, const h245_media& media,
              form as) {
    const auto& application = data.application;
    const bool fax = coder_bit(media.coder) & t38_coders;
    if (fax)
        put_fax(context, application.choose(context, application.t38fax), media.coder, as);
    else
        application.choose(context, application.nonStandard)
            .put_own(context, own_coder_data(media, as));
    data.maxBitRate.put_int(context, fax ? 144 : 1000);
}

// ---- Generic capabilities

oid h264_identifier() {
    return oid_make(0, 0, 8, 241, 0, 0, 1);
}

// H.235.8: a list of one crypto suite, which is named by an object identifier.
std::array<uint8_t, 12> srtp_capability(uint8_t suite) {
    const uint8_t last_arc = suite == srtp_suite::aes128_80 ? 0x5b : 0x5c;
    return {0x01, 0x60, 0x07, 0x00, 0x08, 0x81, 0x6b, 0x00, 0x04, last_arc, 0x38, 0x40};
}

void put_identifier(asn1_context& context, const GenericCapability& generic, const oid& standard) {
    const auto& identifier = generic.capabilityIdentifier;
    identifier.choose(context, identifier.standard).put(context, standard);
}

void put_suite(asn1_context& context, const EncryptionAuthenticationAndIntegrity& security,
               uint8_t suite) {
    const auto& generic = security.genericH235SecurityCapability;
    security.put(context);
    generic.put(context);
    put_identifier(context, generic, oid_make(0, 0, 8, 235, 0, 4, 90));
    generic.nonCollapsingRaw.put(context, srtp_capability(suite));
}

uint8_t get_suite(const asn1_context& context,
                  const EncryptionAuthenticationAndIntegrity& security) {
    const byte_view named = security.genericH235SecurityCapability.nonCollapsingRaw.get(context);
    return std::ranges::equal(named, srtp_capability(srtp_suite::aes128_32))
               ? srtp_suite::aes128_32
               : srtp_suite::aes128_80;
}

// ---- Data types

bool put_data_type(asn1_context&, const DataType&, std::monostate) {
    return false;
}

bool put_data_type(asn1_context& context, const DataType& type, const h245_media& media) {
    const uint64_t bit = coder_bit(media.coder);
    if (media.h235_suite) {
        const auto& secured = type.choose(context, type.h235Media);
        const auto& inner = secured.mediaType;
        put_suite(context, secured.encryptionAuthenticationAndIntegrity, media.h235_suite);
        return bit & h235_audio_forms &&
               put_audio(context, inner.choose(context, inner.audioData), media, form::channel);
    }
    if (media.coder == coder::h264) {
        const auto& video = type.choose(context, type.videoData);
        put_identifier(context, video.choose(context, video.genericVideoCapability),
                       h264_identifier());
        return true;
    }
    if (bit & (t38_coders | collaboration_coders)) {
        put_data(context, type.choose(context, type.data), media, form::channel);
        return true;
    }
    return put_audio(context, type.choose(context, type.audioData), media, form::channel);
}

bool put_own_data(asn1_context& context, const DataType& type, own_data kind, uint8_t second,
                  uint16_t word, byte_view content) {
    std::vector<uint8_t> data;
    byte_writer(data).u8(kind).u8(second).u16(word).bytes(content);
    const auto& audio = type.choose(context, type.audioData);
    audio.choose(context, audio.nonStandard).put_own(context, data);
    return !content.empty();
}

bool put_data_type(asn1_context& context, const DataType& type, const h245_sdes_key& key) {
    return put_own_data(context, type, sdes_key_data, 0, key.suite << 8, key.material);
}

bool put_data_type(asn1_context& context, const DataType& type, const h245_ice_data& ice) {
    return put_own_data(context, type, ice_data, ice.section, 0, ice.description);
}

bool put_data_type(asn1_context& context, const DataType& type, const h245_wrapped_item& item) {
    return item.content.size() <= item.max_size &&
           put_own_data(context, type, wrapped_data, 0, item.tag, item.content);
}

} // namespace

bool data_type_encode(asn1_context& context, const DataType& type, const h245_data_type& data) {
    return std::visit([&](const auto& kind) { return put_data_type(context, type, kind); }, data);
}

h245_data_type data_type_decode(const asn1_context& context, const DataType& type) {
    if (type.audioData.is_present(context))
        return get_audio(context, type.audioData);
    if (const auto& secured = type.h235Media; secured.is_present(context)) {
        h245_data_type audio = get_audio(context, secured.mediaType.audioData);
        if (auto* media = std::get_if<h245_media>(&audio))
            media->h235_suite = get_suite(context, secured.encryptionAuthenticationAndIntegrity);
        return audio;
    }
    const auto& video = type.videoData.genericVideoCapability;
    if (video.capabilityIdentifier.standard.get(context) == h264_identifier())
        return h245_media{coder::h264};
    if (get_fax(context, type.data.application.t38fax) == coder::t38udp)
        return h245_media{coder::t38udp};
    return read_own_coder(type.data.application.nonStandard.get_own(context));
}

// ---- Capabilities

bool capability_encode(asn1_context& context, const Capability& type,
                       const h245_capability& entry) {
    switch (entry.what) {
    case h245_capability::kind::media:
        if (coder_bit(entry.media.coder) & t38_coders)
            put_data(context,
                     type.choose(context, type.receiveAndTransmitDataApplicationCapability),
                     entry.media, form::capability);
        else
            put_audio(context, type.choose(context, type.receiveAndTransmitAudioCapability),
                      entry.media, form::capability);
        return h245_has_capability(entry.media.coder);
    case h245_capability::kind::security: {
        const auto& security = type.choose(context, type.h235SecurityCapability);
        put_suite(context, security.encryptionAuthenticationAndIntegrity, entry.media.h235_suite);
        security.mediaCapability.put_int(context, entry.secured);
        return true;
    }
    case h245_capability::kind::strings:
    case h245_capability::kind::dtmf:
        type.choose(context, type.receiveUserInputCapability)
            .put_int(context, entry.what == h245_capability::kind::dtmf
                                  ? UserInputCapability::dtmf
                                  : UserInputCapability::generalString);
        return true;
    case h245_capability::kind::other:
        break;
    }
    return false;
}

// Only receive capabilities of the peer count.
h245_capability capability_decode(const asn1_context& context, const Capability& type) {
    using kind = h245_capability::kind;
    for (const auto* audio :
         {&type.receiveAudioCapability, &type.receiveAndTransmitAudioCapability}) {
        if (!audio->is_present(context))
            continue;
        const h245_data_type data = get_audio(context, *audio);
        if (const auto* media = std::get_if<h245_media>(&data))
            return {.what = kind::media, .media = *media};
    }
    for (const auto* data : {&type.receiveDataApplicationCapability,
                             &type.receiveAndTransmitDataApplicationCapability}) {
        const uint16_t fax = get_fax(context, data->application.t38fax);
        if (fax == coder::t38udp || (fax && data == &type.receiveDataApplicationCapability))
            return {.what = kind::media,
                    .media = {fax},
                    .bit_rate = static_cast<uint32_t>(data->maxBitRate.get_int(context))};
    }
    for (const auto* input :
         {&type.receiveUserInputCapability, &type.receiveAndTransmitUserInputCapability}) {
        if (input->get_int(context) == UserInputCapability::dtmf)
            return {.what = kind::dtmf};
        if (input->get_int(context) == UserInputCapability::generalString)
            return {.what = kind::strings};
    }
    if (const auto& security = type.h235SecurityCapability; security.is_present(context))
        return {.what = kind::security,
                .media = {.h235_suite =
                              get_suite(context, security.encryptionAuthenticationAndIntegrity)},
                .secured = static_cast<uint16_t>(security.mediaCapability.get_int(context))};
    return {};
}

// ---- Modes

bool mode_encode(asn1_context& context, const Type& type, uint16_t number) {
    constexpr int annex_b_frames = 30;
    if (coder_bit(number) & t38_coders) {
        const auto& data = type.choose(context, type.dataMode);
        put_fax(context, data.application.choose(context, data.application.t38fax), number,
                form::mode);
        data.bitRate.put_int(context, 96);
        return true;
    }
    const auto& audio = type.choose(context, type.audioMode);
    const framed_coder* framed = find_framed(number);
    if (is_g723(number))
        audio.choose(context, audio.g7231)
            .put_int(context, number == coder::g723_53 ? AudioMode::silenceSuppressionLowRate
                                                       : AudioMode::silenceSuppressionHighRate);
    else if (!framed)
        return false;
    else if (framed->mode)
        audio.put_int(context, framed->mode);
    else
        audio.choose(context, number == coder::g729b ? audio.g729wAnnexB : audio.g729AnnexAwAnnexB)
            .put_int(context, annex_b_frames - 1);
    return true;
}

uint16_t mode_decode(const asn1_context& context, const Type& type) {
    const auto& audio = type.audioMode;
    if (!audio.is_present(context))
        return get_fax(context, type.dataMode.application.t38fax);
    if (audio.g7231.is_present(context))
        return coder::g723_53;
    if (audio.g729wAnnexB.is_present(context) || audio.g729AnnexAwAnnexB.is_present(context))
        return coder::g729a;
    int mode = audio.get_int(context);
    if (mode == AudioMode::g711Alaw56k || mode == AudioMode::g711Ulaw56k)
        --mode;
    const auto found = std::ranges::find(framed_coders, mode, &framed_coder::mode);
    return mode && found != std::end(framed_coders) ? found->coder : uint16_t{coder::undefined};
}

} // namespace tarv_os::h245
