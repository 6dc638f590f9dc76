// The settings of an interface in its configuration line.
#pragma once

#include "common/relay/routing/number_mapping.h"
#include "common/voip/alias_list.h"
#include "common/voip/channel_event.h"
#include "common/voip/media/coder.h"
#include "common/voip/signaling.h"
#include "common/voip/sip_option.h"

namespace tarv_os {

// The line that configures the interface: `voip` for "gateway", `phys` for "interface" (a port of
// the device), `sip` for "sip". `reg` is a registration, which the last two may contain.
enum class interface_kind : uint8_t { voip, phys, sip, reg };
const char* interface_kind_name(interface_kind kind);

// The names of voip_type values in configuration lines.
constexpr const char* interface_type_names[] = {"gw", "ep", "gk-ep", "gk-gw", "enum"};
const char* protocol_name(voip_protocol protocol); // null if the protocol has no name
bool is_sip(voip_protocol protocol);

struct interface_alias {
    static constexpr size_t max_digits = 32, max_name = 128;
    std::string number;
    std::u16string name;

    bool operator==(const interface_alias&) const = default;
    void put(packet& alias_list) const; // adds the number, then the name
};

struct media_options {
    static constexpr uint16_t default_frame = 30;
    static coder_config with_defaults(uint16_t model);

    coder_config coder = with_defaults(coder::g729a);
    coder_config lcoder = with_defaults(coder::g711a); // codec for peers in the local network
    uint8_t srtp = srtp_suite::none;
    uint8_t keying = srtp_keying::none;
    bool t38 = false, audio_fax = false;
    bool media_relay = false, video_relay = false;
    bool no_dtmf = false, pcm = false;
    bool moh = false; // calls to this interface are on hold, and share one call to the music source
    text record;
};

struct interface_settings : media_options {
    static constexpr ip_addr whole_mask{
        {255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255}};
    interface_kind kind = interface_kind::voip;
    id8 id{};
    id8 reg_gw{}; // id of the registration in the same line
    text name;
    std::string flags;
    bool disabled = false;
    bool generate_time = false, set_time = false, setup_ack = false, early_connect = false;
    bool no_audio_bc = false;
    uint16_t tones = 0;
    interface_maps maps;

    // Settings for interfaces of a protocol stack
    voip_protocol protocol = voip_protocol::h323; // as configured; the provider may use another
    uint32_t type = voip_type::gateway;
    bool has_addr = false;
    ip_addr addr, alt_gk, mask = whole_mask;
    uint16_t port = 0, remote_port = 0;
    text gk_id, auth_name, local_domain, proxy, stun_srv, enum_suffix;
    bool has_pwd = false; // the password itself is stored in a variable
    uint32_t reg_ttl = 0;
    // Bits of voip_option and, for SIP, of sip_option.
    uint64_t options =
        voip_option::send_facilities | voip_option::send_hlc | voip_option::send_subaddress;
    uint32_t call_options = call_option::h245_tunneling | call_option::faststart;
    bool trace = false;
    std::vector<interface_alias> aliases;

    // The number plan of a port, from which the number maps are generated
    text plan, area, ntl, intl, root, msn1, ext1, msn2, ext2, msn3, ext3;

    // Feature codes of a registration
    bool features = false;
    text group, hotline, hotline_delay, lock_exceptions;

    bool registers() const {
        return type == voip_type::reg_endpoint || type == voip_type::reg_gateway;
    }
    bool is_federation() const {
        return options & option_bits(sip_option::closed_federation, sip_option::open_federation);
    }
    bool is_wildcard() const; // any number may register here
    // Returns a word such as "TH323", or null if there is none.
    const char* protocol_word(voip_protocol of_provider) const;
};

} // namespace tarv_os
