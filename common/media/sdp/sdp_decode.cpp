#include "common/media/sdp/sdp_lines.h"
#include "common/media/sdp/sdp_names.h"
#include "common/media/sdp/sdp_security.h"

#include <cstdlib>

namespace tarv_os::sdp {

namespace {

constexpr std::string_view data_channel = "webrtc-datachannel";

// ---- Lines of the session

int64_t decimal64(std::string_view token) { // the highest value if the number is too large
    return std::strtoll(std::string(token).c_str(), nullptr, 10);
}

void read_origin(std::string_view line, session& into) {
    tokenizer words(line);
    std::array<std::string_view, 6> fields; // user, id, version, network, type of address, address
    for (std::string_view& field : fields)
        field = words.next();
    if (fields.back().empty())
        return;
    into.id = decimal64(fields[1]);
    into.version = decimal64(fields[2]);
}

ip_addr connection_address(const part& lines, const ip_addr& otherwise) {
    tokenizer words(lines.connection.value_or(""));
    const std::string network = str::to_upper(words.next());
    const std::string type = str::to_upper(words.next());
    const str::ip_text read = str::to_ip(words.next());
    return network == "IN" && (type == "IP4" || type == "IP6") && read ? read.address : otherwise;
}

bool can_be_held(media_type type) {
    return type == media_type::audio || type == media_type::image;
}

std::optional<direction> direction_of(const attribute& line) {
    constexpr std::pair<attribute_name, direction> names[] = {
        {attribute_name::inactive, direction::inactive},
        {attribute_name::recvonly, direction::recvonly},
        {attribute_name::sendonly, direction::sendonly},
        {attribute_name::sendrecv, direction::sendrecv},
    };
    for (const auto& [name, which] : names)
        if (name == line.name)
            return which;
    return {};
}

// ---- The codec of a format

uint16_t coder_of_format(std::string_view format, std::string_view transport) {
    if (format == "t38")
        return value_after("t", transport) ? coder::t38tcp : coder::t38udp;
    if (transport == "sip")
        return coder::text_msg;
    if (format == data_channel || transport == data_channel)
        return coder::jrfb;
    const auto number = str::to_decimal(format);
    return number ? coder_from_static_payload_type(*number) : uint16_t{coder::undefined};
}

// Applies the value of an "rtpmap" attribute, such as "96 opus/48000/2".
void apply_rtpmap(tokenizer line, media_type type, coder_entry& entry) {
    line.next();
    const std::string_view name = line.next('/');
    const auto rate = str::to_decimal(line.next('/'));
    const bool mono = str::to_decimal(line.next()).value_or(1) == 1;
    entry.coder = mono ? coder_from_encoding_name(name) : uint16_t{coder::undefined};
    if (!entry.coder && type == media_type::audio)
        entry.coder = coder::unknown_audio;
    if (!entry.coder && type == media_type::video)
        entry.coder = coder::unknown_video;
    // G.722 has a clock rate of 8000 (RFC 3551), whatever the peer writes.
    if (rate && entry.coder != coder::g722)
        entry.rate = *rate;
}

// "5000 webrtc-datachannel 16": `recv` is the SCTP port, `xmit` the number of streams.
void apply_sctpmap(tokenizer line, coder_entry& entry) {
    line.next();
    if (entry.coder || !line.next().starts_with(data_channel))
        return;
    entry.coder = coder::jrfb;
    entry.recv = entry.pt;
    entry.xmit = decimal16(line.next());
}

void apply_to_coder(const attribute& line, media_type type, coder_entry& entry) {
    const bool is_for_entry = line.number == entry.pt;
    if (line.name == attribute_name::rtpmap && is_for_entry)
        apply_rtpmap(tokenizer(line.value), type, entry);
    else if (line.name == attribute_name::sctpmap && is_for_entry)
        apply_sctpmap(tokenizer(line.value), entry);
    else if (line.name == attribute_name::ptime)
        entry.xmit = entry.recv = static_cast<uint16_t>(line.number.value_or(0)) / 10 * 10;
    else if (line.name == attribute_name::crypto)
        entry.flags |= coder_entry::srtp;
    else if (line.name == attribute_name::silence_supp_on)
        entry.flags |= coder_entry::silence_compression;
}

uint16_t default_packet_time(uint16_t number) {
    constexpr uint64_t of_30_ms = coder_bits(coder::g723_53, coder::g723_63);
    constexpr uint64_t of_20_ms = coder_bits(coder::g711a, coder::g726_16) |
                                  coder_bits(coder::gsm, coder::l16) | coder_bit(coder::speex) |
                                  coder_bit(coder::g722) | coder_bit(coder::xparent);
    return coder_bit(number) & of_30_ms ? 30 : coder_bit(number) & of_20_ms ? 20 : 0;
}

// True if the "fmtp" line of any format in the section begins with this parameter.
bool has_format_parameter(const part& section, std::string_view parameter) {
    return std::ranges::any_of(section.attributes, [&](const attribute& each) {
        tokenizer line(each.value);
        return each.name == attribute_name::fmtp && each.number && !line.next().empty() &&
               value_after(parameter, line.next());
    });
}

// The variants of G.729 that the section allows, the one with most annexes first.
std::vector<uint16_t> g729_variants(const part& section) {
    const bool annex_a = has_format_parameter(section, "annexa=yes");
    const bool annex_b = has_format_parameter(section, "annexb=yes");
    if (annex_a && annex_b)
        return {coder::g729ab, coder::g729b, coder::g729a, coder::g729};
    if (annex_b)
        return {coder::g729b, coder::g729};
    if (annex_a)
        return {coder::g729a, coder::g729};
    return {coder::g729};
}

// ---- The whole description

class decoder {
public:
    explicit decoder(channels& into) : media_(into) {}

    session read(const lines& description) {
        read_session(description.session);
        for (const part& section : description.sections)
            read_section(section);
        session_.mixed_profiles = session_.has_plain_rtp && has_srtp_;
        return session_;
    }

private:
    void read_session(const part& lines) {
        read_origin(lines.origin.value_or(""), session_);
        session_addr_ = connection_address(lines, {});
        for (const attribute& line : lines.attributes) {
            read_identity(line, nullptr);
            ice_lite_ = ice_lite_ || line.name == attribute_name::ice_lite;
            direction_ = direction_of(line).value_or(direction_);
        }
    }

    void read_section(const part& section) {
        tokenizer words(section.media);
        const media_type type = media_type_from_name(words.next());
        session_.sections.push_back({.type = type});
        if (type == media_type::unknown)
            return; // the unknown section still has a number, so later ones keep theirs
        coder_entry stream{.number = static_cast<uint16_t>(session_.sections.size()),
                           .rate = default_clock_rate,
                           .addr = connection_address(section, session_addr_),
                           .port = decimal16(words.next())};
        session_.sections.back().port = stream.port;
        const std::string_view transport = words.next();
        read_profile(transport, stream);
        if (words.at_end())
            return; // without formats its attributes are meaningless

        if (can_be_held(type) && stream.port)
            session_.sections.back().direction = direction_;
        for (const attribute& line : section.attributes)
            read_stream_attribute(line, type, stream.port);
        if (candidate_section* own = candidates_for(type, media_);
            own && own->fingerprint.empty() && transport.find("SAVP") != transport.npos &&
            fingerprint_)
            own->fingerprint = *fingerprint_; // needed for DTLS even without candidates
        media_.key = key_;
        const size_t first = media_.coders.size();
        while (type != media_type::control && !words.at_end() &&
               media_.coders.size() < channels::max_coders)
            add_format(words.next(), transport, section, stream);
        drop_voice_band_data(section, first);
    }

    // Codecs for voice-band data (V.152) don't carry voice. But an adapter that hears a modem or a
    // fax machine offers nothing else, so they are dropped only if there is a codec for voice.
    void drop_voice_band_data(const part& section, size_t first) {
        const auto is_data = [&](const coder_entry& entry) {
            return std::ranges::any_of(section.attributes, [&](const attribute& line) {
                return line.name == attribute_name::gpmd && line.number == entry.pt &&
                       str::contains(line.value, "vbd=yes");
            });
        };
        const auto is_voice = [&](const coder_entry& entry) {
            return coder_bit(entry.coder) & audio_coders && entry.coder != coder::unknown_audio &&
                   !is_data(entry);
        };
        const auto added = media_.coders.begin() + first, end = media_.coders.end();
        if (std::any_of(added, end, is_voice))
            media_.coders.erase(std::remove_if(added, end, is_data), end);
    }

    void read_profile(std::string_view transport, coder_entry& stream) {
        const bool is_open = stream.port != 0;
        if (transport == "RTP/AVP" || transport == "RTP/AVPF") {
            session_.has_plain_rtp |= is_open;
        } else if (transport == "RTP/SAVP" || transport == "RTP/SAVPF") {
            has_srtp_ |= is_open;
            session_.srtp_streams |= 1u << stream.number;
            stream.flags |= coder_entry::srtp;
        } else if (transport == "UDP/TLS/RTP/SAVP" || transport == "UDP/TLS/RTP/SAVPF") {
            session_.variants.dtls_streams |= 1u << stream.number;
            session_.variants.feedback = transport.ends_with('F');
        }
    }

    void add_format(std::string_view format, std::string_view transport, const part& section,
                    coder_entry entry) {
        entry.coder = coder_of_format(format, transport);
        entry.pt = decimal16(format);
        for (const attribute& line : section.attributes)
            apply_to_coder(line, session_.sections.back().type, entry);
        if (!entry.coder)
            return;
        if (!entry.recv)
            entry.recv = default_packet_time(entry.coder);
        if (!entry.xmit)
            entry.xmit = entry.recv;
        if (entry.coder != coder::g729)
            return media_.add_coder(entry);
        for (const uint16_t variant : g729_variants(section)) {
            entry.coder = variant;
            media_.add_coder(entry);
        }
    }

    void read_stream_attribute(const attribute& line, media_type type, uint16_t port) {
        candidate_section* ice = candidates_for(type, media_);
        if (line.name == attribute_name::crypto) {
            // Prefers the first key without an MKI. If all have one, the last key is used.
            if (!key_.suite || key_.mki || key_.mki_length)
                read_key(line.value);
        } else if (line.name == attribute_name::candidate) {
            if (ice && read_candidate(line.value, *ice))
                inherit_identity(*ice);
        } else if (const auto direction = direction_of(line)) {
            if (can_be_held(type) && port)
                session_.sections.back().direction = *direction;
        } else {
            read_identity(line, ice);
        }
    }

    void read_key(std::string_view crypto) {
        const auto key = read_crypto(crypto);
        if (!key)
            return;
        key_ = *key;
        session_.variants.rfc6188_suites = !str::contains(crypto, suite_name(key_.suite));
    }

    // Reads the peer's ICE credentials and DTLS fingerprint, which also apply to all later
    // candidates.
    void read_identity(const attribute& line, candidate_section* ice) {
        if (line.name == attribute_name::fingerprint) {
            const auto digest = read_fingerprint(line.value);
            if (digest)
                fingerprint_ = digest;
            if (digest && ice)
                ice->fingerprint = *digest;
        } else if (line.name == attribute_name::setup && line.value != "actpass") {
            session_.variants.peer_role =
                line.value == "active" ? tls_role::client : tls_role::server;
        } else if (line.name == attribute_name::ice_ufrag) {
            user_fragment_ = line.value;
            if (ice)
                ice->usr = line.value;
        } else if (line.name == attribute_name::ice_pwd) {
            password_ = line.value;
            if (ice)
                ice->pwd = line.value;
        }
    }

    void inherit_identity(candidate_section& ice) const {
        if (user_fragment_)
            ice.usr = *user_fragment_;
        if (password_)
            ice.pwd = *password_;
        if (fingerprint_)
            ice.fingerprint = *fingerprint_;
        ice.lite = ice_lite_;
    }

    channels& media_;
    session session_;
    ip_addr session_addr_;
    bool has_srtp_ = false;
    srtp_key key_; // all streams use the same key
    bool ice_lite_ = false;
    direction direction_ = direction::sendrecv;     // for sections without a direction of their own
    std::optional<std::string_view> user_fragment_; // last ICE credentials read
    std::optional<std::string_view> password_;
    std::optional<fingerprint> fingerprint_;
};

} // namespace

direction session::audio_direction() const {
    for (const media_type type : {media_type::audio, media_type::image})
        for (const media_section& section : sections)
            if (section.type == type && section.port)
                return section.direction;
    return direction::sendrecv;
}

std::optional<session> decode(str::view description, channels& into) {
    into.coders.clear();
    const std::string_view text = up_to_zero(description);
    const std::optional<lines> found = text.size() <= max_read ? split_lines(text) : std::nullopt;
    if (!found)
        return {};
    return decoder(into).read(*found);
}

} // namespace tarv_os::sdp

bool tarv_os::channels_from_sdp(str::view description, channels& into) {
    return sdp::decode(description, into).has_value();
}
