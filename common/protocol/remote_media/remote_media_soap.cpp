#include "common/protocol/remote_media/remote_media_soap.h"

#include "common/protocol/remote_media/remote_media_call.h"

namespace tarv_os {

namespace {

// The members of a candidate between its type and its foundation.
template <class Candidate, class Visit>
void visit_candidate(Candidate& c, Visit member) {
    member("addr", c.addr);
    member("relatedAddr", c.related_addr);
    member("rtpPort", c.rtp_port);
    member("rtcpPort", c.rtcp_port);
    member("relatedRtpPort", c.related_rtp_port);
    member("relatedRtcpPort", c.related_rtcp_port);
    member("rtpPriority", c.rtp_priority);
    member("rtcpPriority", c.rtcp_priority);
}

auto soap_members_to(soap_writer& out) {
    return [&out](const char* name, const auto& value) {
        if constexpr (address_member<decltype(value)>) {
            if (!ip_addr_is_any(value))
                out.put_string(name, lib_string("%a", value));
        } else if (value) {
            out.put_int(name, static_cast<int32_t>(value));
        }
    };
}

auto soap_members_from(soap_reader& in) {
    return [&in]<class T>(const char* name, T& value) {
        if constexpr (address_member<T>)
            value = str::to_ip(in.get_string(name)).address;
        else
            value = static_cast<T>(in.get_int(name));
    };
}

// Returns the ICE data for the kind of media, which the first codec determines. Returns null for
// media without ICE.
candidate_section* ice_of(channels& codec) {
    const uint64_t first = codec.coders.empty() ? 0 : coder_bit(codec.coders.front().coder);
    return first & audio_coders           ? &codec.audio
           : first & video_coders         ? &codec.video
           : first & collaboration_coders ? &codec.collab
                                          : nullptr;
}

void write_ice(soap_writer& out, const candidate_section& section) {
    const bool checks = !section.candidates.empty() && !section.usr.empty() && !section.pwd.empty();
    if (!checks && section.fingerprint.empty())
        return;
    soap_writer ice = out.begin_struct("Ice", "Ice");
    if (const auto bytes = section.fingerprint.view(); !bytes.empty())
        ice.put_string("fingerprint", lib_string("%.*H", bytes.size(), bytes));
    if (!checks)
        return;
    ice.put_string("username", section.usr.view()).put_string("password", section.pwd.view());
    soap_writer all = ice.begin_array("Candidates", "Candidate");
    for (const candidate& c : section.candidates) {
        soap_writer one = all.begin_struct("Candidate", "Candidate");
        one.put_int("type", static_cast<int32_t>(c.type));
        visit_candidate(c, soap_members_to(one));
        if (!c.foundation.empty())
            one.put_string("foundation", c.foundation.view());
    }
}

candidate_section read_ice(soap_reader& ice) {
    candidate_section section{.usr = ice.get_string("username"), .pwd = ice.get_string("password")};
    section.fingerprint.length = static_cast<uint8_t>(
        str::hex_to_bytes(ice.get_string("fingerprint"), section.fingerprint.octets));
    soap_reader all = ice.enter_array("Candidates");
    for (soap_reader one; section.candidates.size() < candidate_section::max_candidates &&
                          (one = all.enter_struct("Candidate"));)
        visit_candidate(section.candidates.emplace_back(
                            candidate{.type = static_cast<candidate_type>(one.get_int("type")),
                                      .foundation = one.get_string("foundation")}),
                        soap_members_from(one));
    return section;
}

} // namespace

void write_soap_parameters(soap_writer& out, const remote_media_event_channel& e) {
    if (e.displayname)
        out.put_string("displayname", e.displayname);
    if (e.stun_server)
        out.put_string("stunServer", e.stun_server);
}

void write_soap_parameters(soap_writer& out, const remote_media_event_connect& e) {
    out.put_int("Codec", e.codec);
    if (!e.channels)
        return;
    channels codec = channels::decode(e.channels);
    soap_writer all = out.begin_array("Channels", "Channel");
    for (const coder_entry& entry : codec.coders) {
        soap_writer one = all.begin_struct("Channel");
        if (entry.coder && coder_name(entry.coder))
            one.put_string("coder", coder_name(entry.coder));
        visit_coder_entry(entry, soap_members_to(one));
    }
    if (const candidate_section* section = ice_of(codec))
        write_ice(out, *section);
    out.put_bool("iceControlling", e.ice_controlling);
}

void write_soap_parameters(soap_writer& out, const remote_media_event_disconnect& e) {
    out.put_int("Codec", e.codec).put_bool("Reconnecting", e.reconnecting);
}

void read_soap_offers(soap_reader& answer, remote_media_event_channel_result& into) {
    into.default_active = answer.get_bool("defaultActive");
    std::array<channels, remote_media_codecs> codecs;
    soap_reader offers = answer.enter_array("CodecChannels");
    for (channels& codec : codecs) {
        soap_reader all = offers.enter_array("Channels");
        if (!all)
            break;
        while (soap_reader one = all.enter_struct("Channel")) {
            coder_entry entry{.coder = coder_from_name(one.get_string("coder"))};
            visit_coder_entry(entry, soap_members_from(one));
            codec.add_coder(entry);
        }
    }
    soap_reader ices = answer.enter_array("CodecIce");
    for (channels& codec : codecs) {
        soap_reader ice = ices.enter_struct("Ice");
        if (!ice)
            break;
        if (candidate_section* section = ice_of(codec))
            *section = read_ice(ice);
    }
    std::ranges::transform(codecs, into.channels.begin(), &channels::encode);
}

} // namespace tarv_os
