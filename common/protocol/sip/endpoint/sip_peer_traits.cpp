#include "common/protocol/sip/endpoint/sip_peer_traits.h"

#include "common/protocol/sip/message/sip_headers.h"

namespace tarv_os {

static constexpr std::string_view own_vendor_in_product = "tarvelonics";

static constexpr sip_option_tag_set remembered_option_tags = {
    sip_option_tag::rel100,     sip_option_tag::replaces,    sip_option_tag::privacy,
    sip_option_tag::timer,      sip_option_tag::from_change, sip_option_tag::tdialog,
    sip_option_tag::answermode,
};

// A feature stays set when it was offered once, because later messages may not repeat it.
void sip_peer_traits::read_offered(const SIPMessage& message) {
    const SIP_Allow allow(message);
    allows_update_ |= allow.has_method(sip_method::update);
    allows_info_ |= allow.has_method(sip_method::info);
    allows_prack_ |= allow.has_method(sip_method::prack);
    accepts_qsig_ |= SIP_Accept(message).has_type(sip_content_type::qsig);
    supported_ |= SIP_Supported(message).tags & remembered_option_tags;
}

void sip_peer_traits::read_product(const SIP_User_Agent& agent) {
    multipoint_unit_ =
        (agent.contains("LifeSize") && agent.contains("Multipoint")) || agent.contains("LS_MP");
}

void sip_peer_traits::read_register(const SIPMessage& request) {
    same_vendor_ = str::contains(request.header(sip_header::user_agent), own_vendor_in_product);
}

void sip_peer_traits::read_invite(const SIPMessage& invite) {
    const std::string_view user_agent = invite.header(sip_header::user_agent);
    same_vendor_ = str::contains(user_agent, own_vendor_in_product);
    rtc_client_ = str::contains(user_agent, "RTCC");
    // Only devices with our own stack send this header.
    accepts_plain_media_ = SIP_Sig_Options(invite).present;
    read_offered(invite);
    supported_ |= SIP_Require(invite).tags & remembered_option_tags;
}

void sip_peer_traits::read_connect(const SIPMessage& ok) {
    same_vendor_ = str::contains(ok.header(sip_header::server), own_vendor_in_product);
    read_offered(ok);
}

} // namespace tarv_os
