#include "common/protocol/h323/h245/ice_description.h"

#include "common/lib/asn1/per.h"

namespace tarv_os {

namespace h245 {
namespace {

struct Candidate : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 type{this, "type"};
    asn1_octet_array addr{this, "addr", 16};
    asn1_int16 rtpPort{this, "rtpPort"};
    asn1_int16 rtcpPort{this, "rtcpPort"};
    asn1_int rtpPriority{this, "rtpPriority", 32};
    asn1_int rtcpPriority{this, "rtcpPriority", 32};
    asn1_octet_array relatedAddr{optional(), "relatedAddr", 16};
    asn1_int16 relatedRtpPort{optional(), "relatedRtpPort"};
    asn1_int16 relatedRtcpPort{optional(), "relatedRtcpPort"};
    asn1_extension_marker more{this};
};

struct TarvelonicsICE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string usr{optional(), "usr", 0, 256, 8};
    asn1_octet_string pwd{optional(), "pwd", 0, 256, 8};
    asn1_octet_string fingerprint{optional(), "fingerprint", 1, 64, 6};
    asn1_list<Candidate> candidates{optional(), "candidates", asn1_count{4, 0}, "seq"};
    asn1_extension_marker more{this};
    asn1_boolean lite{this, "lite"};
};

const TarvelonicsICE tarvelonicsICE{asn1_root, "tarvelonicsICE"};

void put_candidate(asn1_context& context, const Candidate& type, const candidate& c) {
    type.put(context);
    type.type.put_int(context, static_cast<int>(c.type));
    type.addr.put(context, c.addr.bytes);
    type.rtpPort.put_int(context, c.rtp_port);
    type.rtcpPort.put_int(context, c.rtcp_port);
    type.rtpPriority.put_int(context, static_cast<int32_t>(c.rtp_priority));
    type.rtcpPriority.put_int(context, static_cast<int32_t>(c.rtcp_priority));
    if (!c.related_rtp_port)
        return;
    type.relatedAddr.put(context, c.related_addr.bytes);
    type.relatedRtpPort.put_int(context, c.related_rtp_port);
    type.relatedRtcpPort.put_int(context, c.related_rtcp_port);
}

candidate get_candidate(const asn1_context& context, const Candidate& type) {
    candidate c;
    c.type = static_cast<candidate_type>(type.type.get_int(context));
    std::ranges::copy(type.addr.get(context), c.addr.bytes.begin());
    c.rtp_port = type.rtpPort.get_int(context);
    c.rtcp_port = type.rtcpPort.get_int(context);
    c.rtp_priority = type.rtpPriority.get_int(context);
    c.rtcp_priority = type.rtcpPriority.get_int(context);
    std::ranges::copy(type.relatedAddr.get(context), c.related_addr.bytes.begin());
    c.related_rtp_port = type.relatedRtpPort.get_int(context);
    c.related_rtcp_port = type.relatedRtcpPort.get_int(context);
    return c;
}

} // namespace
} // namespace h245

octets ice_encode(const candidate_section& section, bool trace) {
    if (section.candidates.empty() && section.fingerprint.empty())
        return {};
    const auto& type = h245::tarvelonicsICE;
    auto context = asn1_context_per::for_message(0, trace);
    const auto put_unless_empty = [&](const asn1_string& field, byte_view value) {
        if (!value.empty())
            field.put(context, value);
    };
    type.put(context);
    put_unless_empty(type.usr, section.usr.view());
    put_unless_empty(type.pwd, section.pwd.view());
    put_unless_empty(type.fingerprint, section.fingerprint.view());
    if (const size_t count = std::min(section.candidates.size(), section.max_candidates))
        type.candidates.put_all(context, std::span(section.candidates).first(count),
                                [&](auto& item, auto& c) { put_candidate(context, item, c); });
    if (section.lite)
        type.lite.put(context, true);
    return octets(context.encode(type).str());
}

std::optional<candidate_section> ice_decode(byte_view encoded, bool trace) {
    const auto& type = h245::tarvelonicsICE;
    const packet description(encoded);
    auto context = asn1_context_per::for_message(description.length(), trace);
    if (context.decode(type, description) < 0)
        return {};
    candidate_section section{.lite = type.lite.get(context),
                              .fingerprint = element<64>(type.fingerprint.get(context)),
                              .usr = up_to_zero(type.usr.get(context).characters()),
                              .pwd = up_to_zero(type.pwd.get(context).characters())};
    type.candidates.get_all(context, [&](auto& item) {
        const candidate c = get_candidate(context, item);
        if (c.type <= candidate_type::relay && section.candidates.size() < section.max_candidates)
            section.candidates.push_back(c);
    });
    return section;
}

} // namespace tarv_os
