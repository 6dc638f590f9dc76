#include "common/protocol/sip/endpoint/sip_peer_traits.h"

#include "common/protocol/sip/message/sip_headers.h"

namespace tarv_os {

namespace {

constexpr std::string_view own_make_in_product = "tarvelonics";

constexpr sip_option_tag_set remembered_option_tags = {
    sip_option_tag::rel100,     sip_option_tag::replaces,    sip_option_tag::privacy,
    sip_option_tag::timer,      sip_option_tag::from_change, sip_option_tag::tdialog,
    sip_option_tag::answermode,
};

// What a peer has offered once it is taken to have, though later messages may not repeat it.
void add_offered_traits(sip_peer_traits& peer, const SIPMessage& message) {
    const SIP_Allow allow(message);
    peer.allows_update |= allow.has_method(sip_method::update);
    peer.allows_info |= allow.has_method(sip_method::info);
    peer.allows_prack |= allow.has_method(sip_method::prack);
    peer.accepts_qsig |= SIP_Accept(message).has_type(sip_content_type::qsig);
    peer.supported |= SIP_Supported(message).tags & remembered_option_tags;
}

} // namespace

void sip_peer_traits::read_register(const SIPMessage& request) {
    same_make = str::contains(request.header(sip_header::user_agent), own_make_in_product);
}

void sip_peer_traits::read_invite(const SIPMessage& invite) {
    const std::string_view user_agent = invite.header(sip_header::user_agent);
    same_make = str::contains(user_agent, own_make_in_product);
    rtc_client = str::contains(user_agent, "RTCC");
    add_offered_traits(*this, invite);
    supported |= SIP_Require(invite).tags & remembered_option_tags;
}

void sip_peer_traits::read_connect(const SIPMessage& ok) {
    same_make = str::contains(ok.header(sip_header::server), own_make_in_product);
    add_offered_traits(*this, ok);
}

} // namespace tarv_os
