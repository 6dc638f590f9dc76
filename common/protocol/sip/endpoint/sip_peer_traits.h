// Features that a peer supports.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct SIP_User_Agent;

class sip_peer_traits {
public:
    bool same_vendor() const { return same_vendor_; }
    // True if the peer needs reliable provisional responses.
    bool rtc_client() const { return rtc_client_; }
    // True for a peer that must be called by number instead of its Contact.
    bool multipoint_unit() const { return multipoint_unit_; }
    bool allows_update() const { return allows_update_; }
    bool allows_info() const { return allows_info_; }
    bool allows_prack() const { return allows_prack_; }
    bool accepts_qsig() const { return accepts_qsig_; }
    // True if the peer accepts unencrypted media although it offers only SRTP.
    bool accepts_plain_media() const { return accepts_plain_media_; }
    // True if the peer supports typing notifications.
    bool accepts_typing() const { return accepts_typing_; }
    bool supports(sip_option_tag tag) const { return supported_.has(tag); }

    void read_register(const SIPMessage& request);
    void read_product(const SIP_User_Agent& agent);
    void read_invite(const SIPMessage& invite); // reads the INVITE that opens a call
    void read_connect(const SIPMessage& ok);    // reads the 2xx to an INVITE

    // These features are learned later, from the answer to a request or during a call.
    void set_allows_update(bool allowed) { allows_update_ = allowed; }
    void set_allows_prack(bool allowed) { allows_prack_ = allowed; }
    void set_accepts_qsig(bool accepted) { accepts_qsig_ = accepted; }
    void set_accepts_typing(bool accepted) { accepts_typing_ = accepted; }

private:
    void read_offered(const SIPMessage& message);

    bool same_vendor_ = false, rtc_client_ = false, multipoint_unit_ = false;
    bool allows_update_ = false, allows_info_ = false, allows_prack_ = false;
    bool accepts_qsig_ = true, accepts_typing_ = false, accepts_plain_media_ = false;
    sip_option_tag_set supported_;
};

} // namespace tarv_os
