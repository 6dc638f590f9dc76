// The packet format of descriptors: a fixed part, the candidates of all sections, then the codecs.
#include "common/lib/bytes.h"
#include "common/voip/media/channels.h"

#include <algorithm>

namespace tarv_os {

namespace {

// ---- Fields: in the size that they have in memory, without gaps, numbers little-endian

class field_writer {
public:
    template <class... Fields>
    bool operator()(const Fields&... fields) {
        (put(fields), ...);
        return true;
    }
    packet made() const { return packet(bytes_); }

private:
    template <class Number>
    requires std::is_integral_v<Number> || std::is_enum_v<Number>
    void put(Number value) { out_.number(sizeof value, static_cast<uint32_t>(value)); }
    template <size_t N>
    void put(const std::array<uint8_t, N>& value) {
        out_.bytes(value);
    }
    template <size_t N>
    void put(const bounded_text<N>& value) {
        out_.bytes({value.c_str(), N});
    }
    void put(const ip_addr& value) { put(value.bytes); }

    std::vector<uint8_t> bytes_;
    little_endian_writer out_{bytes_};
};

class field_reader {
public:
    explicit field_reader(byte_view bytes) : in_(bytes) {}

    // Reads all fields. If some are missing, reads none and skips to the end of the packet.
    template <class... Fields>
    bool operator()(Fields&... fields) {
        if ((sizeof(Fields) + ...) > in_.left().size()) {
            in_.skip(in_.left().size());
            return false;
        }
        (get(fields), ...);
        return true;
    }

private:
    template <class Number>
    requires std::is_integral_v<Number> || std::is_enum_v<Number>
    void get(Number& value) {
        uint32_t number = 0;
        in_.number(sizeof value, number);
        value = static_cast<Number>(number);
    }
    template <size_t N>
    void get(std::array<uint8_t, N>& value) {
        in_.copy(value);
    }
    template <size_t N>
    void get(bounded_text<N>& value) {
        byte_view field;
        in_.bytes(N, field);
        value = up_to_zero(field.characters());
    }
    void get(ip_addr& value) { get(value.bytes); }

    little_endian_reader in_;
};

// ---- Records, each described once for writing and reading

bool head_fields(auto& io, auto& c) {
    return io(c.type) && io(c.id, c.flags);
}

bool key_fields(auto& io, auto& key) {
    return io(key.tag, key.suite, key.mki, key.mki_length, key.material);
}

bool section_fields(auto& io, auto& section, auto& candidates) {
    return io(candidates, section.lite, section.fingerprint.length, section.fingerprint.octets,
              section.usr, section.pwd);
}

bool candidate_fields(auto& io, auto& c) {
    return io(c.addr, c.related_addr, c.rtp_port, c.rtcp_port, c.related_rtp_port,
              c.related_rtcp_port, c.rtp_priority, c.rtcp_priority, c.type, c.foundation);
}

bool coder_fields(auto& io, auto& entry) {
    return io(entry.coder, entry.number, entry.xmit, entry.recv, entry.rate, entry.addr,
              entry.multicast_addr, entry.port, entry.multicast_port, entry.flags, entry.pt);
}

constexpr candidate_section channels::*sections[] = {&channels::audio, &channels::video,
                                                     &channels::collab, &channels::t38};

std::span<const candidate> candidates_of(const candidate_section& section) {
    const size_t count = std::min(section.candidates.size(), candidate_section::max_candidates);
    return std::span(section.candidates).first(count);
}

} // namespace

packet channels::encode_as(channels_type as) const {
    field_writer out;
    out(as, id, flags, device);
    key_fields(out, key);
    for (const auto section : sections) {
        const auto count = static_cast<uint8_t>(candidates_of(this->*section).size());
        section_fields(out, this->*section, count);
    }
    for (const auto section : sections)
        for (const candidate& c : candidates_of(this->*section))
            candidate_fields(out, c);
    for (const coder_entry& entry : coders)
        coder_fields(out, entry);
    return out.made();
}

packet channels::encode_filtered(uint64_t coders) const {
    channels kept = *this;
    std::erase_if(kept.coders,
                  [&](const coder_entry& e) { return !(coders & coder_bit(e.coder)); });
    return kept.encode();
}

channels channels::decode(const packet& from) {
    const std::string bytes = from.str();
    field_reader in(bytes);
    channels made;
    head_fields(in, made);
    in(made.device);
    key_fields(in, made.key);

    uint8_t counts[std::size(sections)]{};
    for (size_t i = 0; i < std::size(sections); ++i) {
        candidate_section& section = made.*sections[i];
        section_fields(in, section, counts[i]);
        const std::span<const uint8_t> octets = section.fingerprint.octets;
        section.fingerprint = octets.first(std::min<size_t>(section.fingerprint.length, 64));
    }
    for (size_t i = 0; i < std::size(sections); ++i)
        for (candidate c; counts[i] && candidate_fields(in, c); --counts[i])
            if ((made.*sections[i]).candidates.size() < candidate_section::max_candidates)
                (made.*sections[i]).candidates.push_back(c);
    for (coder_entry entry; made.coders.size() < max_coders && coder_fields(in, entry);)
        made.coders.push_back(entry);
    return made;
}

// ---- Helpers on packets

packet packet_from_type(channels_type type) {
    field_writer out;
    out(type);
    return out.made();
}

channels_head channels_packet_peek(const packet& p) {
    uint8_t bytes[10];
    const int length = p.look_head(bytes, sizeof bytes);
    field_reader in({bytes, static_cast<size_t>(length)});
    channels_head head;
    head_fields(in, head);
    return head;
}

void channels_packet_set_type(packet& p, channels_type type) {
    if (!p)
        return;
    // Replaces the bytes instead of changing them, as other packets may share them.
    p.drop_head(sizeof type);
    p.put_head(packet_from_type(type).str());
}

bool channels_packet_media_addr(const packet& p, ip_addr& addr, uint16_t& port) {
    const channels c = channels::decode(p);
    if (c.coders.empty())
        return false;
    addr = c.coders.front().addr;
    port = c.coders.front().port;
    return true;
}

packet channels_to_relay(const packet& p) {
    channels c = channels::decode(p);
    if (const coder_entry* video = c.find_coder(coder::h264))
        c.remove_coder(video - c.coders.data());
    return c.encode_as(channels_type::relay);
}

packet channels_packet_restrict(const packet& p, uint16_t coder) {
    if (!p)
        return {};
    channels c = channels::decode(p);
    for (coder_entry& entry : c.coders)
        if (entry.coder != coder::dtmf &&
            !coder_compatible(coder, entry.coder, coder_match::exclusive))
            entry.coder = coder::undefined;
    return c.encode();
}

bool channels_packet_has_coder(const packet& p, uint64_t coders, usable which) {
    const channels c = channels::decode(p);
    return c.coders.empty() || std::ranges::any_of(c.coders, [&](const coder_entry& entry) {
               if (!(coders & coder_bit(entry.coder)) || entry.coder == coder::dtmf)
                   return false;
               return entry.coder == coder::switch_pcm ? c.device == this_device()
                                                       : which == usable::any;
           });
}

} // namespace tarv_os
