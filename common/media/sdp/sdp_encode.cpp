#include "common/media/sdp/sdp_names.h"
#include "common/media/sdp/sdp_security.h"

#include <set>

namespace tarv_os::sdp {

namespace {

using coder_list = std::vector<coder_entry>;

constexpr uint16_t written_streams = 10; // only streams 0 to 9 are written
constexpr uint16_t comfort_noise_type = 13;

bool is_among(uint64_t coders, const coder_entry& entry) {
    return coders & coder_bit(entry.coder);
}

// Returns the last entry that has one of the codecs, or null.
const coder_entry* last_among(uint64_t coders, const coder_list& entries) {
    const auto found = std::find_if(entries.rbegin(), entries.rend(),
                                    [&](const coder_entry& e) { return is_among(coders, e); });
    return found == entries.rend() ? nullptr : &*found;
}

// Returns a text such as "IN IP4 192.0.2.1".
std::string network_address(const ip_addr& addr) {
    return ip_addr_is_any(addr) ? "IN IP4 0.0.0.0"
                                : lib_string("IN %s %a", address_type(addr), addr);
}

// ---- Selecting codecs

// Returns no_payload_type if SDP can't contain the codec.
uint16_t written_payload_type(const coder_entry& entry) {
    constexpr uint64_t nameless = coder_bit(coder::unknown_audio) | coder_bit(coder::unknown_video);
    if (is_among(nameless, entry) || media_type_of_coder(entry.coder) == media_type::unknown)
        return no_payload_type;
    if (is_among(t38_coders, entry))
        return 0;
    return entry.pt ? entry.pt : coder_static_payload_type(entry.coder, entry.rate);
}

coder_list chosen_coders(const coder_list& all, const options& how) {
    constexpr uint64_t companions = coder_bits(coder::dtmf, coder::red);
    coder_list chosen;
    std::set<uint16_t> served_streams;
    for (const coder_entry& entry : all) {
        const bool is_t38 = is_among(t38_coders, entry);
        const uint16_t type = written_payload_type(entry);
        if (type == no_payload_type || (is_t38 && how.no_t38))
            continue;
        if (how.one_coder_per_stream && !is_among(companions, entry) &&
            !served_streams.insert(entry.number).second)
            continue;
        chosen.emplace_back(entry).pt = type;
        if (is_t38 && how.t38_first_only && &entry == &all.front())
            break;
    }
    return chosen;
}

// DTMF without a stream number belongs to the audio stream with the same port.
void move_dtmf_to_audio(coder_list& entries) {
    const auto audio = std::ranges::find_if(entries, [](const coder_entry& entry) {
        return entry.port && media_type_of_coder(entry.coder) == media_type::audio;
    });
    if (audio == entries.end())
        return;
    for (coder_entry& entry : entries)
        if (entry.coder == coder::dtmf && entry.number == 0 && entry.port == audio->port)
            entry.number = audio->number;
}

// The codecs of one media section.
struct stream {
    uint16_t number = 0;
    media_type type = media_type::unknown;
    ip_addr addr;
    uint16_t port = 0;
    coder_list coders;
};

// T.38 has no payload type, so it can't share a media line with codecs that have one.
stream stream_of(uint16_t number, const coder_list& entries) {
    stream found{.number = number};
    for (const coder_entry& entry : entries)
        if (entry.number == number &&
            (found.coders.empty() ||
             is_among(t38_coders, entry) == is_among(t38_coders, found.coders.front())))
            found.coders.push_back(entry);
    if (found.coders.empty())
        return found;
    const coder_entry& first = found.coders.front();
    const bool multicast = first.multicast_port && !ip_addr_is_any(first.multicast_addr);
    found.type = media_type_of_coder(first.coder);
    found.addr = multicast ? first.multicast_addr : first.addr;
    found.port = multicast ? first.multicast_port : first.port;
    return found;
}

// ---- The text

class encoder {
public:
    encoder(const channels& media, const options& how) : media_(media), how_(how) {}

    std::string write() {
        coder_list entries = chosen_coders(media_.coders, how_);
        move_dtmf_to_audio(entries);
        write_session(entries.empty() ? ip_addr{} : entries.front().addr);

        const bool has_t38 = last_among(t38_coders, entries);
        const bool has_t38udp = last_among(coder_bit(coder::t38udp), entries);
        if (how_.t38 != t38_declaration::media_line)
            std::erase_if(entries, [](const coder_entry& e) { return is_among(t38_coders, e); });
        for (uint16_t number = 0; number < written_streams; ++number)
            if (const stream next = stream_of(number, entries); !next.coders.empty())
                write_stream(next);
        if (has_t38 && how_.t38 == t38_declaration::capability) { // RFC 3407
            line("a=sqn:0");
            line("a=cdsc: 2 image %s t38", has_t38udp ? "udptl" : "tcp");
        }
        return std::move(text_);
    }

private:
    template <class... Values>
    void line(format_for<Values...> format, const Values&... values) {
        const std::string next = lib_vstring(format.text, pack_values(values...)) + "\r\n";
        full_ = full_ || text_.size() + next.size() > max_length;
        if (!full_)
            text_ += next;
    }

    void write_session(const ip_addr& addr) {
        line("v=0");
        if (how_.origin)
            line("o=%s", *how_.origin);
        if (how_.session_name)
            line("s=%s", *how_.session_name);
        line("t=0 0");
        if (how_.session_connection)
            line("c=%s", network_address(addr));
    }

    const char* dtls_profile() const {
        return how_.variants.feedback ? "UDP/TLS/RTP/SAVPF" : "UDP/TLS/RTP/SAVP";
    }

    // An offer lets the peer choose the roles (RFC 5763). An answer, which has one codec in each
    // stream, takes the role that is left.
    const char* dtls_setup() const {
        if (!how_.one_coder_per_stream)
            return "actpass";
        return how_.variants.peer_role == tls_role::client ? "passive" : "active";
    }

    void write_stream(const stream& s) {
        const candidate_section& ice = *candidates_for(s.type, media_);
        const bool must_encrypt = how_.srtp_streams >> s.number & 1;
        const bool may_encrypt = must_encrypt || !how_.srtp_streams;
        const bool sdes = may_encrypt && media_.key.suite && !how_.no_sdes;
        const bool dtls = may_encrypt && !ice.fingerprint.empty() && !how_.no_fingerprint;

        if (ice.lite && !std::exchange(wrote_lite_, true))
            line("a=ice-lite");
        const bool names_dtls = // the profile says that the keys come from DTLS
            dtls && how_.variants.dtls_streams;
        const bool encrypts = dtls || must_encrypt || (sdes && !how_.optional_key);
        const char* const profile = names_dtls ? dtls_profile() : encrypts ? "RTP/SAVP" : "RTP/AVP";
        line("m=%s%s", media_line(s, profile), further_formats(s));
        line("c=%s", network_address(how_.hold_address ? ip_addr{} : s.addr));
        write_rtpmaps(s);
        if (s.port)
            write_media_attributes(s);
        if (sdes && s.type != media_type::image)
            line("a=crypto:%s", write_crypto(media_.key, how_.variants.rfc6188_suites));
        if (!ice.usr.empty())
            line("a=ice-ufrag:%s", ice.usr);
        if (!ice.pwd.empty())
            line("a=ice-pwd:%s", ice.pwd);
        if (const auto digest = write_fingerprint(ice.fingerprint); digest && dtls)
            line("a=fingerprint:%s", *digest);
        if (names_dtls)
            line("a=setup:%s", dtls_setup());
        write_rtcp_port(s, ice);
        for (const std::string& way : write_candidates(ice))
            line("a=candidate:%s", way);
    }

    // If the RTCP port doesn't follow the RTP port, it must be declared, or ICE fails (RFC 8839,
    // section 4.2.1.2).
    void write_rtcp_port(const stream& s, const candidate_section& ice) {
        const auto used = std::ranges::find_if(ice.candidates, [&](const candidate& way) {
            return way.addr == s.addr && way.rtp_port == s.port;
        });
        if (s.port && used != ice.candidates.end() && used->rtcp_port &&
            used->rtcp_port != s.port + 1)
            line("a=rtcp:%u", used->rtcp_port);
    }

    // The media line up to the first format.
    std::string media_line(const stream& s, const char* profile) const {
        const coder_entry& first = s.coders.front();
        if (s.type == media_type::image)
            return lib_string("image %u udptl t38", s.port);
        if (s.type == media_type::application)
            return lib_string("application %u DTLS/SCTP %u", s.port, first.recv);
        return lib_string("%s %u %s%s %u", s.type == media_type::audio ? "audio" : "video", s.port,
                          profile, how_.feedback_profile ? "F" : "", first.pt);
    }

    std::string further_formats(const stream& s) const {
        std::string formats;
        uint16_t previous = s.coders.front().pt;
        bool add_comfort_noise = how_.silence_suppression && s.type == media_type::audio;
        for (const coder_entry& entry : s.coders) {
            if (std::exchange(previous, entry.pt) != entry.pt)
                formats += lib_string(" %u", entry.pt);
            if (entry.coder == coder::xparent || entry.pt == comfort_noise_type)
                add_comfort_noise = false;
        }
        return add_comfort_noise ? formats + lib_string(" %u", comfort_noise_type) : formats;
    }

    void write_rtpmaps(const stream& s) {
        for (const coder_entry& entry : s.coders) {
            const char* name = encoding_name(entry.coder);
            if (!name || coder_static_payload_type(entry.coder, entry.rate) != no_payload_type)
                continue;
            const uint32_t rate = is_among(video_coders, entry) ? video_clock_rate : entry.rate;
            line("a=rtpmap:%u %s/%u", entry.pt, name, rate ? rate : default_clock_rate);
        }
    }

    void write_media_attributes(const stream& s) {
        if (s.type == media_type::audio)
            write_audio_attributes(s.coders);
        else if (s.type == media_type::video)
            write_video_attributes(s.coders);
        else if (s.type == media_type::image)
            write_t38_attributes();
        else
            write_data_channel(s.coders);
    }

    void write_audio_attributes(const coder_list& coders) {
        if (const coder_entry* g729 = last_among(coder_bits(coder::g729, coder::g729ab), coders))
            line("a=fmtp:%u annexb=%s", g729->pt,
                 last_among(coder_bits(coder::g729b, coder::g729ab), coders) ? "yes" : "no");
        if (const coder_entry* dtmf = last_among(coder_bit(coder::dtmf), coders))
            line("a=fmtp:%u 0-15", dtmf->pt);
        if (const auto timed = std::ranges::find_if(coders, &coder_entry::recv);
            timed != coders.end())
            line("a=ptime:%u", timed->recv);
        const bool suppresses = std::ranges::any_of(coders, [](const coder_entry& entry) {
            return entry.flags & coder_entry::silence_compression;
        });
        line("a=silenceSupp:%s - - - -", suppresses ? "on" : "off");
        line("a=%s", direction_name(how_.direction));
    }

    void write_video_attributes(const coder_list& coders) {
        if (const coder_entry* h264 = last_among(coder_bit(coder::h264), coders))
            line("a=fmtp:%u profile-level-id=42800d", h264->pt);
    }

    void write_t38_attributes() {
        for (const char* attribute :
             {"T38FaxVersion:0", "T38MaxBitRate:14400", "T38FaxFillBitRemoval:0",
              "T38FaxTranscodingMMR:0", "T38FaxTranscodingJBIG:0",
              "T38FaxRateManagement:transferredTCF", "T38FaxUdpEC:t38UDPRedundancy"})
            line("a=%s", attribute);
        if (how_.direction != direction::sendrecv) // the call is on hold
            line("a=%s", direction_name(how_.direction));
    }

    // In the entry of a data channel, `recv` is the SCTP port, and `xmit` is the number of streams.
    void write_data_channel(const coder_list& coders) {
        constexpr uint16_t default_streams = 1024;
        const coder_entry* data = last_among(coder_bit(coder::jrfb), coders);
        if (data && data->recv)
            line("a=sctpmap:%u webrtc-datachannel %u", data->recv,
                 data->xmit ? data->xmit : default_streams);
    }

    const channels& media_;
    const options& how_;
    std::string text_;
    bool full_ = false; // a line didn't fit, so no more are written
    bool wrote_lite_ = false;
};

} // namespace

std::string encode(const channels& media, const options& how) {
    return encoder(media, how).write();
}

ip_addr first_addr(const channels& media) {
    return media.coders.empty() ? ip_addr{} : media.coders.front().addr;
}

} // namespace tarv_os::sdp

namespace tarv_os {

packet sdp_encode_message_session(const ip_addr& addr, uint16_t port) {
    const std::string here = sdp::network_address(addr);
    return packet(lib_string("v=0\r\n"
                             "o=- 0 0 %s\r\n"
                             "s=session\r\n"
                             "c=%s\r\n"
                             "t=0 0\r\n"
                             "m=message %u sip null\r\n",
                             here, here, port));
}

std::string channels_to_sdp(const channels& media, std::optional<std::string> session_name,
                            std::optional<std::string> origin, rtp_profile profile) {
    return sdp::encode(media, {.session_name = std::move(session_name),
                               .origin = std::move(origin),
                               .feedback_profile = profile == rtp_profile::feedback});
}

} // namespace tarv_os
