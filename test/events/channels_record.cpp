// How scripts write channels records, the media descriptors of a call.

#include "common/lib/crypto/cipher_suite.h"
#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "test/events/voip_values.h"

namespace tarv_os {

constexpr enum_words<channels_type> types{"",     "LOCAL",   "REMOTE", "RELAY",
                                          "H323", "H323EFC", "SKINNY", "SIP"};

static channels_type read_type(const script_element& record) {
    const char* name = record.attribute("src");
    const auto type = types.value_of(name);
    if (!type)
        remark(lib_string("no src of channels: %s", name));
    return type.value_or(channels_type::none);
}

static srtp_key read_key(const script_element& element) {
    srtp_key key;
    test_read_attr_u16(key.tag, element, "tag");
    std::string suite(str::view(element.attribute("mode")));
    std::ranges::replace(suite, '-', '_');
    key.suite = srtp_suite_from_name(suite);
    const std::string material = test_read_hex_data(element);
    material.copy(reinterpret_cast<char*>(key.material.data()), key.material.size());
    return key;
}

static bool has_script_name(uint16_t coder) {
    constexpr uint64_t unknown_to_scripts =
        coder_bit(coder::g723_63) | coder_bit(coder::t38tcp) | coder_bits(coder::dvi4, coder::l16) |
        coder_bit(coder::speex) | coder_bits(coder::text_msg, coder::hdlc) |
        coder_bits(coder::h263, coder::h261) | coder_bits(coder::ms_rtv, coder::linear_16k);
    return !(coder_bit(coder) & unknown_to_scripts);
}

static uint16_t read_coder(const script_element& element) {
    const str::view name = element.attribute("coder");
    const uint16_t coder = coder_from_name(name == "T38" ? "T38UDP" : name);
    if (coder != coder::undefined && has_script_name(coder))
        return coder;
    if (!name.empty() && name != coder_text(coder::undefined))
        remark(lib_string("no coder %s", name));
    return coder::undefined;
}

static coder_entry read_entry(const script_element& element) {
    coder_entry entry{.coder = read_coder(element)};
    test_read_attr_u16(entry.number, element, "number");
    test_read_attr_addr(entry.addr, element, "addr");
    test_read_attr_u16(entry.port, element, "port");
    test_read_attr_u16(entry.recv, element, "recv_packet");
    test_read_attr_u16(entry.xmit, element, "xmit_packet");
    test_read_attr_u16(entry.pt, element, "pt");
    test_read_attr_u32(entry.rate, element, "rate");
    test_read_attr_flags16(entry.flags, element, "flags");
    return entry;
}

static candidate read_candidate(const script_element& element) {
    candidate made{.foundation = element.attribute("foundation")};
    uint16_t type = 0;
    test_read_attr_flags16(type, element, "type");
    made.type = static_cast<candidate_type>(type);
    test_read_attr_addr(made.addr, element, "addr");
    test_read_attr_u16(made.rtp_port, element, "rtp-port");
    test_read_attr_u16(made.rtcp_port, element, "rtcp-port");
    test_read_attr_addr(made.related_addr, element, "related-addr");
    test_read_attr_u16(made.related_rtp_port, element, "related-rtp-port");
    test_read_attr_u16(made.related_rtcp_port, element, "related-rtcp-port");
    test_read_attr_u32(made.rtp_priority, element, "rtp-priority");
    test_read_attr_u32(made.rtcp_priority, element, "rtcp-priority");
    return made;
}

void test_read_attr(candidate_section& out, const script_element& element, const char* name) {
    const script_element section = element.child(name);
    if (!section)
        return;
    out = {.usr = section.attribute("usr"), .pwd = section.attribute("pwd")};
    test_read_attr_bool(out.lite, section, "lite");
    out.fingerprint.length = static_cast<uint8_t>(
        str::hex_to_bytes(section.attribute("fingerprint"), out.fingerprint.octets));
    for (auto at = section.child("candidate"); at; at = at.next_sibling("candidate")) {
        if (out.candidates.size() == candidate_section::max_candidates)
            fail("too many candidates");
        out.candidates.push_back(read_candidate(at));
    }
}

static channels read_record(const script_element& element) {
    channels record{.type = read_type(element)};
    test_read_attr_u32(record.id, element, "id");
    test_read_attr_flags(record.flags, element, "flags");
    if (const script_element key = element.child("key"))
        record.key = read_key(key);
    for (auto at = element.child("ch"); at; at = at.next_sibling("ch"))
        record.add_coder(read_entry(at));
    test_read_attr(record.audio, element, "audio-ice");
    test_read_attr(record.video, element, "video-ice");
    test_read_attr(record.collab, element, "collab-ice");
    test_read_attr(record.t38, element, "t38-ice");
    return record;
}

// ---- Writing

std::string srtp_mode(const srtp_key& key) {
    std::string mode = srtp_suite_name(static_cast<uint8_t>(key.suite));
    std::ranges::replace(mode, '_', '-');
    return mode;
}

static std::string source_of(const srtp_key& key) {
    script_source element("key");
    element.attribute("tag", key.tag);
    element.attribute("mode", srtp_mode(key));
    element.child(lib_string(
        "%H", std::span(key.material).first(cipher_key_length(key.suite, key_part::key_and_salt))));
    return element.str();
}

static std::string source_of(const coder_entry& entry) {
    script_source element("ch");
    element.attribute("coder", std::string(coder_text(entry.coder)));
    element.attribute("number", entry.number);
    element.attribute("addr", entry.addr);
    element.attribute("port", entry.port);
    element.attribute("recv_packet", entry.recv);
    element.attribute("xmit_packet", entry.xmit);
    element.attribute("pt", entry.pt);
    element.attribute("rate", entry.rate);
    element.attribute("flags", entry.flags);
    return element.str();
}

static std::string source_of(const candidate& c) {
    script_source element("candidate");
    element.attribute("foundation", std::string(c.foundation.view()));
    element.attribute("type", c.type);
    element.attribute("addr", c.addr);
    element.attribute("rtp-port", c.rtp_port);
    element.attribute("rtcp-port", c.rtcp_port);
    element.attribute("related-addr", c.related_addr);
    element.attribute("related-rtp-port", c.related_rtp_port);
    element.attribute("related-rtcp-port", c.related_rtcp_port);
    element.attribute("rtp-priority", c.rtp_priority);
    element.attribute("rtcp-priority", c.rtcp_priority);
    return element.str();
}

std::string script_child(const char* name, const candidate_section& section) {
    if (section.empty())
        return {};
    script_source element(name);
    element.attribute("usr", std::string(section.usr.view()));
    element.attribute("pwd", std::string(section.pwd.view()));
    element.attribute("lite", section.lite);
    element.attribute("fingerprint", lib_string("%H", section.fingerprint.view()));
    for (const candidate& c : section.candidates)
        element.child(source_of(c));
    return element.str();
}

static const char* part_without_script_name(const coder_entry& entry) {
    if (!has_script_name(entry.coder))
        return coder_text(entry.coder);
    return entry.multicast_port || entry.multicast_addr != ip_addr() ? "a multicast port" : nullptr;
}

static std::string source_of(const char* name, const channels& record) {
    for (const coder_entry& entry : record.coders)
        if (const char* part = part_without_script_name(entry))
            return lib_string("<!-- leave out <%s>: no script can name %s -->", name, part);
    script_source element(name);
    element.attribute("src", std::string(types[record.type]));
    element.attribute("id", record.id);
    if (record.flags != channels().flags)
        element.attribute("flags", std::to_string(record.flags)); // may be 0
    if (record.key.suite)
        element.child(source_of(record.key));
    for (const coder_entry& entry : record.coders)
        element.child(source_of(entry));
    element.child(script_child("audio-ice", record.audio));
    element.child(script_child("video-ice", record.video));
    element.child(script_child("collab-ice", record.collab));
    element.child(script_child("t38-ice", record.t38));
    return element.str();
}

// ---- Descriptors in events

void read_channels(script_fields& f, const char* name, packet& field, as how) {
    if (field && !(how & as::not_compared))
        f.write_child(source_of(name, channels::decode(field)));
    packet sent = field;
    if (const script_element record = f.element().child(name)) {
        field = read_record(record).encode();
        if (sent && sent.length() < field.length()) // the program sent only a type
            sent = channels::decode(sent).encode();
    }
    if (!(how & as::not_compared))
        f.compare(name, test_packet_equal(sent, field));
}

} // namespace tarv_os
